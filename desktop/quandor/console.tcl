# A window for typing Tcl commands into the running program, for those who look for a fault in it.
#   source builtin:/console.tcl; console:create .console
# What `puts` writes to standard output and standard error appears in the window.

# Creates the window aWin with its menus.
proc console:create {aWin {aPrompt "% "} {aTitle "Console"}} {
  toplevel $aWin
  wm title $aWin $aTitle
  menu $aWin.menu
  $aWin configure -menu $aWin.menu
  foreach {Name Items} {
    File {
      "Save As..." {console:save %W}
      "Close" {destroy [winfo toplevel %W]}
    }
    Edit {
      "Cut" {event generate %W <<Cut>>}
      "Copy" {event generate %W <<Copy>>}
      "Paste" {event generate %W <<Paste>>}
      "Clear Screen" {console:clear %W}
    }
  } {
    set Menu [menu $aWin.menu.[string tolower $Name] -tearoff 0]
    $aWin.menu add cascade -label $Name -menu $Menu -underline 0
    foreach {Label Command} $Items {
      $Menu add command -label $Label -command [string map [list %W $aWin.console.text] $Command]
    }
  }
  console:create_child $aWin.console $aPrompt
  pack $aWin.console -fill both -expand 1
  focus $aWin.console.text
  return $aWin
}

# Creates the console itself, as a frame aWin inside another window. Commands start behind the mark
# "input".
proc console:create_child {aWin {aPrompt "% "}} {
  frame $aWin
  set Text $aWin.text
  text $Text -font TkFixedFont -width 80 -height 24 -wrap char -yscrollcommand [list $aWin.y set]
  scrollbar $aWin.y -command [list $Text yview]
  pack $aWin.y -side right -fill y
  pack $Text -side left -fill both -expand 1
  $Text tag configure error -foreground #b00020

  set ::console:state($Text,prompt) $aPrompt
  set ::console:state($Text,history) {}
  set ::console:state($Text,place) 0
  bindtags $Text [list $Text console:keys Text [winfo toplevel $Text] all]
  bind $Text <Destroy> {console:close %W}
  console:redirect $Text
  console:prompt $Text
  return $aWin
}

# What was typed stays; only the command behind the prompt can be changed.
bind console:keys <Return> {console:enter %W; break}
bind console:keys <Up> {console:recall %W -1; break}
bind console:keys <Down> {console:recall %W 1; break}
bind console:keys <Home> {%W mark set insert input; break}
bind console:keys <BackSpace> {if {[%W compare insert <= input]} break}
foreach Event {<Key> <<Paste>> <<PasteSelection>>} {
  bind console:keys $Event {
    if {[%W compare insert < input]} {%W mark set insert end-1c}
  }
}
foreach Event {<<Cut>> <<Clear>> <Delete>} {
  bind console:keys $Event {if {[%W compare insert < input]} break}
}
bind console:keys <Control-Key> {# copying doesn't move the cursor}

# Sends what `puts` writes for the screen to the newest console. Other files are left alone.
proc console:redirect {aText} {
  set ::console:output $aText
  if {[info commands console:puts] ne ""} {
    return
  }
  rename puts console:puts
  proc puts {args} {
    set End "\n"
    set Words $args
    if {[lindex $Words 0] eq "-nonewline"} {
      set End ""
      set Words [lrange $Words 1 end]
    }
    if {[llength $Words] == 1} {
      set Words [linsert $Words 0 stdout]
    }
    if {[llength $Words] != 2 || [lindex $Words 0] ni {stdout stderr}} {
      return [uplevel 1 [list console:puts {*}$args]]
    }
    lassign $Words Channel String
    console:print ${::console:output} $String$End [expr {$Channel eq "stderr" ? "error" : ""}]
  }
}

proc console:close {aText} {
  array unset ::console:state $aText,*
  if {${::console:output} eq $aText && [info commands console:puts] ne ""} {
    rename puts {}
    rename console:puts puts
  }
}

proc console:print {aText aString {aTag ""}} {
  $aText insert input $aString $aTag
  $aText see insert
}

proc console:prompt {aText} {
  $aText insert end [set ::console:state($aText,prompt)]
  $aText mark set input end-1c
  $aText mark gravity input left
  $aText mark set insert end
  $aText see insert
}

# Runs the command when it is complete; else another line can be typed.
proc console:enter {aText} {
  upvar #0 console:state State
  set Command [$aText get input end-1c]
  $aText mark set insert end
  $aText insert insert "\n"
  if {![info complete $Command\n]} {
    $aText see insert
    return
  }
  if {[string trim $Command] ne ""} {
    lappend State($aText,history) $Command
  }
  set State($aText,place) [llength $State($aText,history)]
  $aText mark gravity input right
  $aText mark set input end-1c
  set Failed [catch {uplevel #0 $Command} Result]
  if {![winfo exists $aText]} {
    return
  }
  if {$Result ne ""} {
    console:print $aText $Result\n [expr {$Failed == 1 ? "error" : ""}]
  }
  console:prompt $aText
}

# Puts an earlier or later command behind the prompt.
proc console:recall {aText aStep} {
  upvar #0 console:state State
  set Count [llength $State($aText,history)]
  set State($aText,place) [expr {max(0, min($Count, $State($aText,place) + $aStep))}]
  $aText delete input end-1c
  $aText insert input [lindex $State($aText,history) $State($aText,place)]
  $aText mark set insert end
  $aText see insert
}

proc console:clear {aText} {
  $aText delete 1.0 "input linestart"
}

proc console:save {aText} {
  set Name [tk_getSaveFile -parent $aText -title "Save As"]
  if {$Name ne ""} {
    set File [open $Name w]
    console:puts -nonewline $File [$aText get 1.0 end-1c]
    close $File
  }
}
