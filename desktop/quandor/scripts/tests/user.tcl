# Sits at the wizard and does what the script on standard input says. Needs an X server.
#   desktop-quandor-wish user.tcl < SCRIPT
# The script runs beside the wizard's event loop, as a coroutine: it can wait for what it sees.

# Waits until an expression with global variables is true.
proc Until {aCondition} {
  while {![uplevel #0 [list expr $aCondition]]} {
    after 5 [info coroutine]
    yield
  }
}

# Whether a visible label has this text.
proc Shows {aLabel aText} {
  return [expr {[winfo exists $aLabel] && [winfo viewable $aLabel] &&
                [$aLabel cget -text] eq $aText}]
}

# Runs a command in the event loop, since the wizard may wait inside it for the next one. The command
# calls GoOn before its last event: the script goes on when that has been dealt with, or waits.
proc Later {args} {
  set ::Waiting [info coroutine]
  after idle $args
  yield
}
proc GoOn {} {
  after 0 $::Waiting
}

# A click with the mouse, by its time stamp so many milliseconds after the one before.
set Time 0
proc Click {aWindow {aX 5} {aY 5} {aCount 1} {aPause 1000}} {
  Until "\[winfo exists $aWindow\] && \[winfo viewable $aWindow\]"
  if {[string match .scr.* $aWindow]} {
    Until {[IsReady]}
  }
  incr ::Time $aPause
  Later ClickNow $aWindow $aX $aY $aCount
}
proc ClickNow {aWindow aX aY aCount} {
  event generate $aWindow <Enter> -x $aX -y $aY
  # What the press opens must not wait for the release.
  after idle [list ReleaseNow $aWindow $aX $aY [expr {$aCount - 1}]]
  event generate $aWindow <Button-1> -x $aX -y $aY -time $::Time
}
proc ReleaseNow {aWindow aX aY aCount} {
  if {$aCount == 0 || ![winfo exists $aWindow]} {
    GoOn
  }
  if {[winfo exists $aWindow]} {
    event generate $aWindow <ButtonRelease-1> -x $aX -y $aY -state 0x100 -time $::Time
    if {$aCount > 0} {
      ClickNow $aWindow $aX $aY $aCount
    }
  }
}

# Moves the pointer down over a list with the button held.
proc Drag {aWindow aX aFrom aTo} {
  Until "\[winfo viewable $aWindow\] && \[$aWindow nearest $aTo\] > \[$aWindow nearest $aFrom\]"
  event generate $aWindow <Button-1> -x $aX -y $aFrom
  for {set y $aFrom} {$y <= $aTo} {incr y 5} {
    event generate $aWindow <Motion> -x $aX -y $y -state 0x100
  }
  event generate $aWindow <ButtonRelease-1> -x $aX -y $aTo -state 0x100
}

# A button of the screen, and one of the message that is shown.
proc Button {aName} {
  Click .scr.b_$aName
}
proc Answer {aTitle aIndex} {
  Until "\[Shows .dialog.f_scr.title [list $aTitle]\]"
  Click .dialog.f_scr.buttons.b$aIndex
  Until {![winfo exists .dialog]}
}

# Waits for a screen by the text of its title bar.
proc Screen {aTitle} {
  Until "\[Shows .scr.title [list $aTitle]\] && \[IsReady\]"
}

# Whether the screen takes clicks: those that come while it is drawn are lost.
proc IsReady {} {
  return [expr {[winfo exists .scr] && "SecondClick" in [bindtags .scr]}]
}

proc Keys {args} {
  foreach Key $args {
    Later KeyNow $Key
  }
}
proc KeyNow {aKey} {
  focus -force [expr {[focus] eq "" ? [focus -lastfor .] : [focus]}]
  GoOn
  event generate [focus] <Key-$aKey>
}

# Puts a text into a field.
proc Fill {aEntry aText} {
  Until "\[winfo exists $aEntry\]"
  $aEntry delete 0 end
  $aEntry insert end $aText
}

# The same, and Return.
proc Enter {aEntry aText} {
  Fill $aEntry $aText
  Until "\[winfo viewable $aEntry\]"
  Later EnterNow $aEntry
}
proc EnterNow {aEntry} {
  focus -force $aEntry
  GoOn
  event generate $aEntry <Key-Return>
}

# Goes to a screen by a click on its line in the menu.
proc Menu {aLine aTitle} {
  Until "\[winfo exists .scr.menu\] && \[.scr.menu bbox $aLine.3\] ne {}"
  lassign [.scr.menu bbox $aLine.3] x y
  Click .scr.menu $x [expr {$y + 3}]
  Screen $aTitle
}

proc bgerror {aMessage} {
  puts "$aMessage\n$::errorInfo"
  exit 2
}
after 600000 {
  puts "The wizard hangs."
  exit 3
}

set Script [read stdin]
after idle {coroutine User apply [list {} $Script]}
source Main.itcl
