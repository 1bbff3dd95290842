# The wizard as a person uses it, from the first screen to the files that it leaves.

package require tcltest 2
namespace import ::tcltest::test

proc Write {aFile aText} {
  file mkdir [file dirname $aFile]
  set File [open $aFile w]
  puts -nonewline $File $aText
  close $File
}
proc Read {aFile} {
  set File [open $aFile rb]
  set Text [read $File]
  close $File
  return $Text
}

set Wish ./desktop-quandor-wish

# Runs the wizard in an empty home folder with these files, and a person who does what aScript says.
# Answers what it printed.
proc Wizard {aFiles aScript} {
  foreach File [glob -nocomplain -directory $::env(HOME) -types {f d} * .wine .winerc*] {
    file delete -force $File
  }
  foreach {Name Text} $aFiles {
    Write ~/$Name $Text
  }
  return [exec $::Wish user.tcl << $aScript]
}

proc Files {} {
  return [lsort [exec find $::env(HOME) -type f -size +0 -printf {%P\n}]]
}
# The value of a key in the file that was written.
proc Value {aSection aKey} {
  set IsHere 0
  foreach Line [split [Read ~/.wine/config] \n] {
    if {[string match {\[*} $Line]} {
      set IsHere [expr {$Line eq "\[$aSection\]"}]
    } elseif {$IsHere && [regexp "^\"$aKey\" = \"(.*)\"" $Line Dummy Value]} {
      return $Value
    }
  }
}

# A person's own file: every key that the screens show is there, and some that they don't know.
set Config [Read data/cfg_wine_with_windows.ini]
regsub {\[INSERT-DRIVES-HERE\]} $Config \
  "\[Drive C\]\n\"Path\" = \"/mnt/c\"\n\"Serial\" = \"1\"" Config
regsub {"Windows" = ""} $Config {"Windows" = "C:\\\\Windows"} Config
regsub {"Managed" = "Y"} $Config "\"Managed\" = \"Y\"\n\"Desktop\" = \"N\"" Config
regsub -all {([^\n])\n\[} $Config "\\1\n\n\[" Config

test first-run-1 {a newcomer presses Return until it is done} -body {
  Wizard {} {
    Screen "Wine Configuration Wizard"
    Keys Return
    Screen "Location of Windows Partition"
    Keys Return
    Screen "Look and Feel"
    Keys Return
  }
  list [Files] [Value "Drive C" Path] [Value wine Windows] \
    [file isdirectory ~/.wine/fake_windows/Windows] \
    [expr {[Read ~/.wine/system.reg] eq [Read data/cfg_system.reg]}]
} -result [list {.wine/config .wine/system.reg .wine/user.reg .wine/userdef.reg} \
  [file nativename ~/.wine/fake_windows] {C:\\Windows} 1 1]

test first-run-2 {every screen's settings reach the file} -body {
  Wizard {} {
    Button NEXT
    Click .scr.body.exist
    Enter .scr.body.fields.other /mnt/my\ windows
    Menu 3 "Window Mode"
    Click .scr.body.modes.unmanaged
    Menu 6 "Drives"
    Click .scr.body.buttons.add
    Until {[winfo exists .adddialog.f_scr.body.letter]}
    Fill .adddialog.f_scr.body.letter dx
    Enter .adddialog.f_scr.body.path /data
    Until {![winfo exists .adddialog]}
    Menu 7 "Paths"
    Fill .scr.body.grid.e3 {D:\tmp}
    Menu 8 "Look and Feel (Advanced)"
    Click .scr.body.c_dxgrab
    Menu 9 "DLLs"
    Click .scr.body.list 5 5 2
    Until {[winfo exists .editdlloverdialog.f_scr.body.lists.active]}
    Click .editdlloverdialog.f_scr.body.lists.active 5 5 2
    Click .editdlloverdialog.f_scr.buttons.b0
    Until {![winfo exists .editdlloverdialog]}
    Menu 10 "Ports"
    Fill .scr.body.serialports.e4 ""
    Menu 11 "Registry"
    Click .scr.body.c_saveonlyupdatedkeys
    Menu 12 "Finish"
    Button FINISH
  }
  list [Files] [Value "Drive C" Path] [Value x11drv Managed] [Value "Drive D" Path] \
    [Value wine Temp] [Value x11drv DXGrab] [Value DllOverrides oleaut32] \
    [Value serialports Com4] [Value registry SaveOnlyUpdatedKeys]
} -result {.wine/config {/mnt/my windows} N /data {D:\\tmp} Y native {} N}

test clicks-1 {the second half of a double click does nothing on the next screen} -body {
  Wizard {} {
    Button NEXT
    Screen "Location of Windows Partition"
    Button NEXT
    Screen "Look and Feel"
    Click .scr.b_FINISH 5 5 1 300
    Click .scr.b_CANCEL
    Answer Confirmation 0
  }
  Files
} -result {}

test clicks-2 {a dialog opens once, and can show a message} -body {
  Wizard [list .wine/config $Config] {
    Button NEXT
    Answer "Edit or create?" 0
    Menu 6 "Drives"
    after idle {
      after 0 {.scr.body.buttons.add invoke}
      .scr.body.buttons.add invoke
    }
    Click .adddialog.f_scr.buttons.b0
    Answer "Message" 0
    Fill .adddialog.f_scr.body.letter d
    Fill .adddialog.f_scr.body.path /data
    Click .adddialog.f_scr.buttons.b0
    Until {![winfo exists .adddialog]}
    Button FINISH
    Answer "Message" 0
  }
  Value "Drive D" Path
} -result /data

test edit-1 {looking at every screen changes nothing, and the old file is copied} -body {
  Wizard [list .wine/config $Config] {
    Button NEXT
    Answer "Edit or create?" 0
    Screen "Look and Feel"
    foreach {Line Title} {
      3 "Window Mode" 6 "Drives" 7 "Paths" 8 "Look and Feel (Advanced)" 9 "DLLs" 10 "Ports"
      11 "Registry" 12 "Finish"
    } {
      Menu $Line $Title
      if {$Title eq "DLLs"} {
        # An order that nothing else was changed in doesn't count.
        set First [.scr.body.list get 0]
        Drag .scr.body.list 5 5 60
        if {[.scr.body.list get 0] eq $First} {
          error "The row can't be dragged."
        }
      }
    }
    Button FINISH
    Answer "Message" 0
  }
  list [expr {[Read ~/.wine/config] eq $Config}] [llength [Files]] \
    [expr {[Read [glob ~/.wine/config.*.bak]] eq $Config}]
} -result {1 2 1}

test edit-2 {cancelling at any place changes nothing} -body {
  set Results {}
  foreach Script {
    {}
    {Button NEXT; Answer "Edit or create?" 1; Screen "Location of Windows Partition"}
    {
      Button NEXT
      Answer "Edit or create?" 0
      Menu 6 "Drives"
      Click .scr.body.list
      Click .scr.body.buttons.remove
      Answer "Remove drive?" 0
    }
  } {
    Wizard [list .wine/config $Config] "$Script
      Button CANCEL
      Answer Confirmation 1
      Button CANCEL
      Answer Confirmation 0"
    lappend Results [Files] [expr {[Read ~/.wine/config] eq $Config}]
  }
  set Results
} -result {.wine/config 1 .wine/config 1 .wine/config 1}

test edit-3 {when the folder can't be written the user stays, and the file too} -body {
  Wizard [list .wine/config $Config] {
    Button NEXT
    Answer "Edit or create?" 0
    Screen "Look and Feel"
    file attributes ~/.wine -permissions 0555
    Button FINISH
    Answer "Message" 0
    Screen "Look and Feel"
    Button CANCEL
    Answer Confirmation 0
  }
  file attributes ~/.wine -permissions 0755
  list [Files] [expr {[Read ~/.wine/config] eq $Config}]
} -result {.wine/config 1}

test edit-4 {a value that no menu offers is shown, and stays} -body {
  set File {WINE REGISTRY Version 2

[Drive C]
"Path" = "/mnt/c"
"Type" = "ramdisk"
"Label" = "Fast"

[x11drv]
"Managed" = "N"
"Desktop" = "1280x1024"

[Tweak.Layout]
"WineLook" = "Win2k"
}
  set Shown [Wizard [list .wine/config $File] {
    Button NEXT
    Answer "Edit or create?" 0
    Screen "Look and Feel"
    puts [.scr.body.row.version cget -text]
    Menu 3 "Window Mode"
    puts [.scr.body.modes.size cget -text]
    Menu 6 "Drives"
    Click .scr.body.list 5 5 2
    Until {[winfo exists .adddialog.f_scr.body.type]}
    puts [.adddialog.f_scr.body.type cget -text]
    Click .adddialog.f_scr.buttons.b0
    Until {![winfo exists .adddialog]}
    Button FINISH
    Answer "Message" 0
  }]
  list [lrange $Shown end-2 end] [expr {[Read ~/.wine/config] eq $File}]
} -result {{Win2k 1280x1024 ramdisk} 1}

test edit-5 {what is shown is written, and small letters mean the same} -body {
  Wizard {.wine/config "WINE REGISTRY Version 2

\[x11drv\]
\"Managed\" = \"y\"
\"Desktop\" = \"800x600\"
\"UseDGA\" = \"y\"
"} {
    Button NEXT
    Answer "Edit or create?" 0
    Menu 3 "Window Mode"
    Menu 8 "Look and Feel (Advanced)"
    Button FINISH
    Answer "Message" 0
  }
  list [Value Tweak.Layout WineLook] [Value x11drv Managed] [Value x11drv Desktop] \
    [Value x11drv UseDGA]
} -result {Win98 y 800x600 Y}

test edit-6 {a mode that the user presses counts, also the one that is shown} -body {
  set Results {}
  foreach Mode {managed desktop} {
    Wizard {.wine/config "WINE REGISTRY Version 2

\[x11drv\]
\"Managed\" = \"Y\"
\"Desktop\" = \"1280x1024\"
"} "
      Button NEXT
      Answer {Edit or create?} 0
      Menu 3 {Window Mode}
      Click .scr.body.modes.$Mode
      Button FINISH
      Answer Message 0"
    lappend Results [Value x11drv Managed] [Value x11drv Desktop]
  }
  set Results
} -result {Y N N 1280x1024}

test old-1 {an old file is converted, and kept under another name} -body {
  Wizard {.winerc "\[Drive C\]\nPath=/c\n"} {
    Answer "Obsolete configuration detected" 0
    Button CANCEL
    Answer Confirmation 0
  }
  list [Read ~/.wine/config] [file exists ~/.winerc] [Read [glob ~/.winerc.*.bak]]
} -result {{WINE REGISTRY Version 2

[Drive C]
"Path" = "/c"
} 0 {[Drive C]
Path=/c
}}

test profiles-1 {a program's settings are kept apart from everybody's} -body {
  Wizard [list .wine/config $Config] {
    Button NEXT
    Answer "Edit or create?" 0
    Menu 3 "Window Mode"
    Click .scr.body.profiles.b_add
    Fill .app_profile_dialog.f_scr.body.name Game.exe
    Click .app_profile_dialog.f_scr.buttons.b0
    Until {![winfo exists .app_profile_dialog]}
    Click .scr.body.modes.desktop
    Click .scr.body.profiles.b_duplicate
    Fill .app_profile_dialog.f_scr.body.name game.EXE
    Click .app_profile_dialog.f_scr.buttons.b0
    Answer "Message" 0
    Button FINISH
    Answer "Message" 0
  }
  list [Value x11drv Managed] [Value {AppDefaults\\game.exe\\x11drv} Managed] \
    [Value {AppDefaults\\game.exe\\x11drv} Desktop]
} -result {Y N 640x480}

test pictures-1 {a folder that has a picture as XPM only gets the one that is needed} -body {
  set Wish wish8.6                     ;# in the wizard's own, no picture is missing
  file rename data/img_wine.ppm wine.ppm
  Write img_wine.xpm {/* XPM */
    static char *wine[] = {"2 1 2 1", "  c None", ". c #FF8000", ". "};
  }
  Wizard {} {
    Button CANCEL
    Answer "Confirmation" 0
  }
  Read data/img_wine.ppm
} -cleanup {
  file rename -force wine.ppm data/img_wine.ppm
} -result "P6\n2 1\n255\n\xff\x80\x00\xff\xff\xff"

test messages-1 {a message stands before all other windows, and takes the keys} -setup {
  set Manager [open "|openbox --config-file /dev/null >& /dev/null" w]
} -body {
  Wizard {} {
    Until {[wm frame .] != [winfo id .]}  ;# the window manager is there
    set ::DefaultFSTab /nowhere
    Button NEXT
    Until {[Shows .dialog.f_scr.title "Message"]}
    puts [wm stackorder .dialog isabove .waitbox]
    Answer "Message" 0
    Button NEXT
    Menu 6 "Drives"
    focus -force .
    Click .scr.body.buttons.add
    foreach Time {1 2 3 4} {
      Until {[focus] eq ".adddialog.f_scr.body.letter"}
      Click .adddialog.f_scr.buttons.b0
      Until {[focus] eq ".dialog.f_scr.buttons.b0"}
      Answer "Message" 0
    }
    Click .adddialog.f_scr.buttons.b1
    Button CANCEL
    Answer "Confirmation" 0
  }
} -cleanup {
  exec kill [pid $Manager]
  catch {close $Manager}               ;# waits for its end
} -result 1

exit [expr {$::tcltest::numTests(Failed) > 0}]
