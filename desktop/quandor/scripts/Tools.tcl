# Small procedures that all parts of the wizard use.

proc lfirst {aList} {
  return [lindex $aList 0]
}

# The last index of a list.
proc lupperb {aList} {
  return [expr {[llength $aList] - 1}]
}

# The element of aTo at the position that aItem has in aFrom; empty when it has none.
proc Translate {aItem aFrom aTo} {
  return [lindex $aTo [lsearch -exact $aFrom $aItem]]
}

# The same, but an item that isn't in aFrom stays as it is.
proc TranslateKnown {aItem aFrom aTo} {
  if {$aItem ni $aFrom} {
    return $aItem
  }
  return [Translate $aItem $aFrom $aTo]
}

# A name for the next comment line in a database. No two are the same in one run.
proc GCN {} {
  global CommentCount
  if {![info exists CommentCount]} {
    set CommentCount 0
  }
  set Name [format "COMMENT%03d" $CommentCount]
  incr CommentCount
  return $Name
}

proc IncrAsciiCode {aLetter aN} {
  return [format %c [expr {[scan $aLetter %c] + $aN}]]
}

# Text of two bytes a character becomes text of one byte a character, and back.
proc StrWtoA {aText} {
  return [encoding convertfrom unicode $aText]
}

proc StrAtoW {aText} {
  return [encoding convertto unicode $aText]
}

# Cuts the middle out of a text that is longer than aMax characters.
proc ShortString {aText aMax} {
  if {[string length $aText] <= $aMax} {
    return $aText
  }
  if {$aMax < 5} {
    puts "ShortString: aMax parameter cannot be less than 5, if format is required ($aMax)."
    return $aText
  }
  set Head [expr {$aMax / 2 - 2 + $aMax % 2}]
  set Tail [expr {$aMax / 2 - 1}]
  return "[string range $aText 0 $Head-1]...[string range $aText end-[expr {$Tail - 1}] end]"
}

# ---- global variables ----

proc TakeGlobalVarsSnapshot {} {
  global GlobalVarsSnapshots
  lappend GlobalVarsSnapshots [info globals]
}

# Unsets every global variable that came since the matching snapshot.
proc DeleteNewGlobalVars {} {
  global GlobalVarsSnapshots
  if {![info exists GlobalVarsSnapshots] || $GlobalVarsSnapshots eq {}} {
    puts "DeleteNewGlobalVars: No snapshot on stack."
    exit 1
  }
  set Old [lindex $GlobalVarsSnapshots end]
  set GlobalVarsSnapshots [lrange $GlobalVarsSnapshots 0 end-1]
  foreach Name [info globals] {
    if {$Name ni $Old} {
      unset -nocomplain ::$Name
    }
  }
}

# ---- paths ----

# A file on the drive aLetter, whose files lie in aRoot, as a DOS program names it. Without a root
# only the slashes change.
proc Unix2Dos {aPath {aRoot ""} {aLetter ""}} {
  if {$aRoot ne ""} {
    set aRoot [string trimright $aRoot /]/
    if {[string first $aRoot $aPath/] == 0} {
      set aPath [string range $aPath [string length $aRoot] end]
    }
    set aPath "$aLetter:/$aPath"
  }
  return [string map {/ \\} $aPath]
}

proc Dos2Unix {aPath {aRoot ""}} {
  if {[regexp {^[A-Za-z]:\\(.*)$} $aPath Dummy Rest]} {
    if {$aRoot ne ""} {
      set aRoot [string trimright $aRoot /]/
    }
    set aPath $aRoot$Rest
  }
  return [string map {\\ /} $aPath]
}

# The file that a name stands for when it is a symbolic link, or a link to a link.
proc FollowLinks {aPath} {
  while {[file exists $aPath] && [file type $aPath] eq "link"} {
    set aPath [file join [file dirname $aPath] [file readlink $aPath]]
  }
  return $aPath
}

# A path as a person types it, in the form in which other programs understand it too.
proc FullPath {aPath} {
  if {[catch {file nativename $aPath} Native]} {
    set Native $aPath
  }
  return [file join [pwd] $Native]
}

# Whether the file or directory can be written, or created when there is none. Touches nothing.
proc IsFileWritable {aPath} {
  set IsNew 0
  while {![file exists $aPath]} {
    if {[catch {file dirname $aPath} Above] || $Above eq $aPath} {
      return 0
    }
    set aPath $Above
    set IsNew 1
  }
  return [expr {[file writable $aPath] && (!$IsNew || [file isdirectory $aPath])}]
}

# ---- files that must not get lost ----

# Replaces a file by one that aScript writes under the name in aNewNameVar, so that the old one
# stays whole until the new one is complete. Raises an error, and leaves the old file, when that
# fails.
proc ReplaceFile {aFileName aNewNameVar aScript} {
  upvar 1 $aNewNameVar NewName
  set Target [FollowLinks $aFileName]
  if {[file exists $Target] && ![file writable $Target]} {
    error "couldn't open \"$aFileName\": permission denied"
  }
  set NewName $Target.new[pid]
  if {[catch {
    uplevel 1 $aScript
    if {[file exists $Target]} {
      file attributes $NewName -permissions [file attributes $Target -permissions]
    }
    catch {exec sync -- [file nativename $NewName]}
    file rename -force -- $NewName $Target
  } ErrMsg]} {
    catch {file delete -- $NewName}
    # Tcl calls an open file by a name of its own, such as "file6".
    regsub {"file\d+"} $ErrMsg \"[string map {\\ \\\\ & \\&} $aFileName]\" ErrMsg
    error [string map [list $NewName $aFileName] $ErrMsg]
  }
}

# Copies a file to one beside it, whose name holds the time. Never replaces an earlier copy. Answers
# the copy's name; empty, with a message in aErrVar, when there is no copy.
proc BackupFile {aFileName aErrVar} {
  upvar 1 $aErrVar ErrMsg
  if {[catch {open $aFileName rb} Source]} {
    set ErrMsg "Error opening $aFileName for reading."
    return ""
  }
  set Stem $aFileName
  if {![catch {exec date +%Y.%m.%d.%H.%M} Now]} {
    append Stem .$Now
  }
  set BakFN $Stem.bak
  for {set Count 2} {![catch {file type $BakFN}]} {incr Count} {
    set BakFN $Stem.$Count.bak
  }
  set Mode [file attributes $aFileName -permissions]
  if {[catch {open $BakFN {WRONLY CREAT EXCL BINARY} $Mode} Copy]} {
    close $Source
    set ErrMsg "Error opening $BakFN for writing."
    return ""
  }
  set Failed [catch {fcopy $Source $Copy} CopyRes]
  close $Source
  if {[catch {close $Copy} CloseRes] && !$Failed} {
    set Failed 1
    set CopyRes $CloseRes
  }
  if {$Failed} {
    file delete -- $BakFN
    set ErrMsg "Error while copying file $aFileName to $BakFN:\n$CopyRes"
    return ""
  }
  return $BakFN
}

proc CreateEmptyFile {aFileName} {
  close [open $aFileName w]
}

# Creates the directories and empty files that a list names, one a line:
#   PERMISSIONS OWNER GROUP NAME
# Permissions are as `ls -l` shows them; "*" stands for the user and the user's group. Directories
# that exist already stay as they are, and files that hold something are copied first. Answers "OK",
# or "OPEN_ERROR", "SYNTAX_ERROR" or "CREATE_ERROR" with a message in aErrVar.
proc CreateTreeFromTxt {aPrefix aTxtFile aErrVar} {
  upvar 1 $aErrVar ErrMsg
  if {[catch {open $aTxtFile r} File]} {
    set ErrMsg "CreateTreeFromTxt: Error opening file $aTxtFile."
    return "OPEN_ERROR"
  }
  set Lines [split [read $File] \n]
  close $File
  catch {exec whoami} User
  catch {exec id -gn} Group

  set LineNum 0
  foreach Line $Lines {
    incr LineNum
    set Line [string trim $Line]
    if {$Line eq "" || [string match "#*" $Line]} {
      continue
    }
    if {![regexp {^(\S)(\S*)\s+(\S+)\s+(\S+)\s+(.+)$} $Line Dummy \
            FileType Mode FileOwner FileGroup Name]} {
      set ErrMsg "CreateTreeFromTxt: Syntax error on line $LineNum in file $aTxtFile."
      return "SYNTAX_ERROR"
    }
    if {$FileType ni {d -}} {
      set ErrMsg "CreateTreeFromTxt: Unknown file type ($FileType) on line $LineNum in file\
                  $aTxtFile."
      return "SYNTAX_ERROR"
    }
    set Path [file join $aPrefix $Name]
    if {$FileType eq "d" && [file isdirectory $Path]} {
      continue
    }
    if {[catch {
      if {$FileType eq "d"} {
        file mkdir $Path
      } else {
        if {[file exists $Path] && [file size $Path] > 0 && [BackupFile $Path BackupErr] eq ""} {
          error $BackupErr
        }
        CreateEmptyFile $Path
      }
      file attributes $Path -permissions [PermissionBits $Mode]
    } CreateErr]} {
      set ErrMsg "CreateTreeFromTxt: File $aTxtFile line $LineNum: $CreateErr"
      return "CREATE_ERROR"
    }
    catch {file attributes $Path -owner [expr {$FileOwner eq "*" ? $User : $FileOwner}]}
    catch {file attributes $Path -group [expr {$FileGroup eq "*" ? $Group : $FileGroup}]}
  }
  return "OK"
}

# The number for permissions such as "rwxr-x---".
proc PermissionBits {aMode} {
  set Bits 0
  foreach Char [split $aMode ""] {
    set Bits [expr {$Bits * 2 + ($Char ne "-")}]
  }
  return [format 0%o $Bits]
}

# Converts an XPM picture to a raw PPM one. What is transparent becomes white.
proc xpm2ppm {aXpmFile aPpmFile} {
  set File [open $aXpmFile r]
  set Strings {}
  foreach {Dummy String} [regexp -all -inline {"([^"]*)"} [read $File]] {
    lappend Strings $String
  }
  close $File
  if {[scan [lindex $Strings 0] "%d %d %d %d" Width Height Colors Chars] != 4} {
    error "$aXpmFile is not an XPM picture."
  }
  foreach String [lrange $Strings 1 $Colors] {
    if {![regexp {\sc\s+(\S+)} [string range $String $Chars end] Dummy Color]} {
      error "$aXpmFile has a colour without a value."
    }
    if {[string equal -nocase $Color "None"]} {
      set Color white
    }
    set Pixel([string range $String 0 $Chars-1]) [binary format c3 [lmap Part [winfo rgb . $Color] {
      expr {$Part >> 8}
    }]]
  }
  set Data ""
  foreach Row [lrange $Strings $Colors+1 $Colors+$Height] {
    for {set x 0} {$x < $Width * $Chars} {incr x $Chars} {
      append Data $Pixel([string range $Row $x [expr {$x + $Chars - 1}]])
    }
  }
  ReplaceFile $aPpmFile NewName {
    set File [open $NewName wb]
    puts -nonewline $File "P6\n$Width $Height\n255\n$Data"
    close $File
  }
}

# ---- windows ----

# Fonts and colours of all windows. "Fixed" is a font of the X server; where the display doesn't
# know one of that name, the system's own fixed-width font stands in.
proc SetLook {} {
  set Family "Fixed"
  if {![font metrics {Fixed -13} -fixed]} {
    set Family [font actual TkFixedFont -family]
  }
  font configure TkFixedFont -family $Family -size -13
  foreach Font {TkDefaultFont TkTextFont TkMenuFont} {
    font configure $Font -family Helvetica -size -12
  }
  font create FontTitle -family $Family -size -15 -weight bold
  font create FontBold -family Helvetica -size -12 -weight bold
  font create FontTiny -family Helvetica -size -8

  tk_setPalette background #eceef1 foreground #1c1c1c activeBackground #f8f9fb \
    activeForeground #1c1c1c selectBackground #2a5db0 selectForeground white selectColor white \
    highlightBackground #eceef1 highlightColor #2a5db0 disabledForeground #8c8f94 \
    troughColor #d5d8dd insertBackground black
  ttk::style configure . -background #eceef1
  foreach {Pattern Value} {
    *BorderWidth 1 *HighlightThickness 1 *Menu.activeBorderWidth 0
    *Menu.activeBackground #2a5db0 *Menu.activeForeground white
    *Frame.BorderWidth 0 *Frame.HighlightThickness 0
    *Label.BorderWidth 0 *Label.HighlightThickness 0
    *Entry.Background white *Listbox.Background white *Text.Background white
    *Entry.disabledBackground #eceef1 *Radiobutton.BorderWidth 1 *Button.padY 3
    *Scrollbar.width 12 *Scrollbar.HighlightThickness 0 *Scrollbar.elementBorderWidth 1
  } {
    option add $Pattern $Value
  }
  # Tk itself presses a button by the space bar only.
  bind Button <Return> {%W invoke}
  bind Button <KP_Enter> {%W invoke}
}

# What Return does in the text fields of a toplevel.
proc BindReturn {aWin aCommand} {
  foreach Event {<Return> <KP_Enter>} {
    bind $aWin $Event "if {\[winfo class %W\] eq {Entry}} {$aCommand}"
  }
}

# The bar with a window's or dialog's title.
proc TitleLabel {aWin aText args} {
  return [label $aWin -text $aText -font FontTitle -foreground white -background #24509c {*}$args]
}

# A button that shows the value of the global or scoped variable aVar and opens a menu of aItems.
# aCommand runs after the user has chosen one.
proc OptionMenu {aWin aVar aItems {aCommand ""}} {
  menubutton $aWin -textvariable $aVar -indicatoron 1 -menu $aWin.menu -relief raised -anchor w \
    -takefocus 1 -padx 6 -pady 3 -direction flush
  menu $aWin.menu -tearoff 0
  SetMenuItems $aWin $aVar $aItems $aCommand
  return $aWin
}

# Replaces the items of an option menu.
proc SetMenuItems {aWin aVar aItems {aCommand ""}} {
  $aWin.menu delete 0 end
  set Width 6
  foreach Item $aItems {
    $aWin.menu add radiobutton -label $Item -value $Item -variable $aVar -indicatoron 0 \
      -command $aCommand
    set Width [expr {max($Width, [string length $Item])}]
  }
  $aWin configure -width [expr {min($Width, 40)}]
}

# Puts a toplevel into the middle of the screen.
proc CenterWin {aWin} {
  update idletasks
  set x [expr {([winfo screenwidth $aWin] - [winfo reqwidth $aWin]) / 2}]
  set y [expr {([winfo screenheight $aWin] - [winfo reqheight $aWin]) / 2}]
  wm geometry $aWin +[expr {max($x, 0)}]+[expr {max($y, 0)}]
}

# Puts a toplevel over the middle of another, but wholly onto the screen. Without a size it keeps
# the one that its contents ask for.
proc CenterChild {aChild aParent {aWidth ""} {aHeight ""}} {
  update idletasks
  set Size ""
  if {$aWidth ne ""} {
    set Size ${aWidth}x$aHeight
  } else {
    set aWidth [winfo reqwidth $aChild]
    set aHeight [winfo reqheight $aChild]
  }
  set x [expr {[winfo rootx $aParent] + ([winfo width $aParent] - $aWidth) / 2}]
  set y [expr {[winfo rooty $aParent] + ([winfo height $aParent] - $aHeight) / 2}]
  set x [expr {max(0, min($x, [winfo screenwidth $aChild] - $aWidth))}]
  set y [expr {max(0, min($y, [winfo screenheight $aChild] - $aHeight))}]
  wm geometry $aChild $Size+$x+$y
}

# Shows a dialog. Answers its result, and the window's place and size. When another one is open it
# answers nothing at once; but that one may show a message of its own.
proc RunDialog {aClass args} {
  set Name ::Obj
  if {[info commands $Name] ne ""} {
    # Until a dialog has its grab, clicks still reach the window below.
    if {$aClass ne "CMsgDialog" || [winfo exists .dialog] || [grab current .] eq ""} {
      return
    }
    set Name ::ObjMessage
  }
  uplevel #0 [list $aClass $Name . {*}$args]
  try {
    set Result [$Name DoModal]
    return [list $Result [$Name GetGeom]]
  } finally {
    itcl::delete object $Name
  }
}

proc MsgBox {aMessage} {
  MsgDialog "Quandor" "Message" $aMessage {OK} OK
}

# Answers the text of the button that was pressed, or "Cancel" when the window was closed or not
# shown.
proc MsgDialog {aWinTitle aTitle aMessage aButtons aDefault} {
  set Result [lfirst [RunDialog CMsgDialog .dialog $aWinTitle $aTitle $aMessage $aButtons \
                        $aDefault]]
  return [expr {$Result eq "" ? "Cancel" : $Result}]
}

proc ErrorBox {aTitle aMessage} {
  MsgDialog "Error" $aTitle $aMessage {OK} OK
}

# Whether the user says yes.
proc Ask {aWinTitle aTitle aQuestion {aDefault No}} {
  return [expr {[MsgDialog $aWinTitle $aTitle $aQuestion {Yes No} $aDefault] eq "Yes"}]
}

proc MsgScrollBox {aMessage} {
  MsgScrollDialog "Quandor" "Message" $aMessage {OK} OK
}

# The variable named by aGeomVar keeps the window's place and size from one call to the next.
proc MsgScrollDialog {aWinTitle aTitle aMessage aButtons aDefault {aGeomVar ""}} {
  if {$aGeomVar eq ""} {
    set Geom ""
  } else {
    upvar 1 $aGeomVar Geom
  }
  set Answer [RunDialog CMsgScrollDialog .dialog $aWinTitle $aTitle $aMessage $aButtons $aDefault \
                $Geom]
  if {$Answer eq ""} {
    return "Cancel"
  }
  lassign $Answer Result Geom
  return $Result
}

# What is in aWin ignores a click that belongs to a double click begun before. The clicks' own times
# count, since drawing a window can take longer.
proc IgnoreSecondClick {aWin} {
  bind SecondClick <Button-1> "if {((%t - $::ClickTime) & 0xffffffff) < 500} break"
  bindtags $aWin [linsert [bindtags $aWin] 0 SecondClick]
  foreach Child [winfo children $aWin] {
    IgnoreSecondClick $Child
  }
}

# Runs aScript while a box without buttons asks the user to wait.
proc WithWaitBox {aWinTitle aTitle aScript} {
  uplevel #0 [list CMsgDialog WaitBox . .waitbox $aWinTitle $aTitle "Please wait..." {} {}]
  ::WaitBox Draw
  update
  try {
    uplevel 1 $aScript
  } finally {
    itcl::delete object ::WaitBox
  }
}
