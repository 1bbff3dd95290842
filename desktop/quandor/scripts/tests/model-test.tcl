# The configuration model without windows: files, drives, Windows installations.

package require tcltest 2
package require Itcl 3
namespace import ::tcltest::test

source Tools.tcl
source CBase.itcl

set DefaultFSTab fstab
set DefaultFakeWinRoot /home/me/.wine/fake_windows
set DefaultGlobalFakeWinRoot /proc/fake_windows
set GlobalWineDataDir /etc/wine
set LocalWineDataDir ~/.wine
set WineWithWindowsCfgFile data/cfg_wine_with_windows.ini
set WineWithoutWindowsCfgFile data/cfg_wine_without_windows.ini

# The user of these tests answers questions as told, and remembers them.
set Asked {}
set Answers {}
proc MsgDialog {aWinTitle aTitle aMessage aButtons aDefault} {
  lappend ::Asked $aTitle
  set Answer [lindex $::Answers 0]
  set ::Answers [lrange $::Answers 1 end]
  return $Answer
}
proc MsgBox {aMessage} {
  lappend ::Asked $aMessage
}
proc WithWaitBox {aWinTitle aTitle aScript} {
  uplevel 1 $aScript
}

proc Write {aFile aText} {
  file mkdir [file dirname $aFile]
  set File [open $aFile w]
  puts -nonewline $File $aText
  close $File
}
proc Read {aFile} {
  set File [open $aFile]
  set Text [read $File]
  close $File
  return $Text
}

# A fresh model that has read this text.
proc Load {aText {aFormat CFG_FILE_FORMAT_NEW}} {
  catch {itcl::delete object ObjBase}
  CBase ObjBase
  ObjBase SetCfg FileFormat $aFormat
  Write config $aText
  return [ObjBase LoadWineCfgFile config WineData ::ErrMsg]
}
proc Lines {} {
  ObjBase SaveWineCfgFile Lines TO_VAR ErrMsg
  return [join $Lines \n]\n
}

# ---- files ----

set Odd [string map [list % "\x7b"] {WINE REGISTRY Version 2
; A comment with "quotes" and a back\slash

[wine]
"Windows" = "C:\\Windows"
"Name \"x\"" = "ends in a backslash\\"  ; "C:\\" = 1
# between keys
"Path" = "a \\\" b %c [d $e"

; This speaks of the next section.

[Drive C]
"Path" = "/mnt/c++"
}]

test files-1 {a file that is read and written stays the same, byte by byte} -body {
  list [Load $Odd] [expr {[Lines] eq $Odd}] \
    [ObjBase AccessWineData GET_KEY_VALUE_BY_NAME WINE {name "X"}] \
    [ObjBase AccessWineData GET_KEY_VALUE_BY_NAME wine Path]
} -result [list OK 1 "ends in a backslash\\" "a \\\" b \x7bc \[d \$e"]

test files-2 {lines that make no sense are reported, and not lost} -body {
  set Text "WINE REGISTRY Version 2\n\"outside\" = \"1\"\n\n"
  append Text "\[wine\]\nnonsense\n\"a\" = \"b\"\n\[open\n"
  list [Load $Text] $ErrMsg [expr {[Lines] eq $Text}] \
    [ObjBase AccessWineData GET_KEY_VALUE_BY_NAME wine a]
} -result [list SYNTAX_ERROR "There were some errors while reading config file config (on lines 2 5\
  7). Processing anyway." 1 b]

test files-3 {a file without the first line of the new format has nothing for it} -body {
  list [Load "\[wine\]\n\"a\" = \"b\"\n"] $ErrMsg [ObjBase AccessWineData GET_ALL]
} -match glob -result {SYNTAX_ERROR {*(on lines 1)*} {}}

test files-4 {the old format becomes the new one, which can be read again} -body {
  set Result [Load "; mine\n\[serialports\]\nCom1, Com2 = /dev/ttyS0  \n" CFG_FILE_FORMAT_OLD]
  ObjBase SetCfg FileFormat CFG_FILE_FORMAT_NEW
  set Text [Lines]
  list $Result $Text [Load $Text]
} -result {OK {WINE REGISTRY Version 2
; mine

[serialports]
"Com1" = "/dev/ttyS0"
"Com2" = "/dev/ttyS0"
} OK}

test files-5 {text in another encoding than the user's comes back as it was} -body {
  set Bytes "WINE REGISTRY Version 2\n\n\[wine\]\n\"a\" = \"caf\xe9\"\n"
  Load ""
  set File [open config wb]
  puts -nonewline $File $Bytes
  close $File
  ObjBase LoadWineCfgFile config WineData ErrMsg
  ObjBase SaveWineCfgFile config TO_FILE ErrMsg
  set File [open config rb]
  set Same [expr {[read $File] eq $Bytes}]
  close $File
  set Same
} -result 1

test files-6 {a pasted line break doesn't break the file} -body {
  Load $Odd
  ObjBase AccessWineData REPLACE_KEY_VALUE_BY_NAME wine Path "a\nb"
  Load [Lines]
} -result OK

# A process that can write no more than 512 bytes into a file stands for a full disk.
test files-7 {on a full disk the old file stays whole, and no half file or copy is left} -body {
  set Big "WINE REGISTRY Version 2\n\n\[wine\]\n\"a\" = \"[string repeat x 5000]\"\n"
  file delete -force full
  Write full/config $Big
  Write full.tcl {
    package require Itcl 3
    source Tools.tcl
    source CBase.itcl
    CBase ObjBase
    ObjBase SetCfg FileFormat CFG_FILE_FORMAT_NEW
    ObjBase LoadWineCfgFile full/config WineData ErrMsg
    puts [ObjBase SaveWineCfgFile full/config TO_FILE ErrMsg],[BackupFile full/config ErrMsg]
  }
  set Output [exec sh -c "trap '' XFSZ; ulimit -f 1; exec tclsh8.6 full.tcl"]
  list $Output [expr {[Read full/config] eq $Big}] [glob -tails -directory full *]
} -result {ERROR, 1 config}

test files-8 {a link stays a link, and a second copy doesn't replace the first} -body {
  Load $Odd
  Write real/config old
  file delete link
  file link -symbolic link real/config
  set First [BackupFile link ErrMsg]
  ObjBase SaveWineCfgFile link TO_FILE ErrMsg
  set Second [BackupFile link ErrMsg]
  list [file type link] [expr {[Read real/config] eq $Odd}] [Read $First] [expr {$First ne $Second}]
} -result {link 1 old 1}

# ---- drives ----

test drives-1 {a drive goes to its place, and comments stay with their section} -body {
  Load "WINE REGISTRY Version 2\n\n\[Drive C\]\n\"Path\" = \"/c\"\n\n# about x\n\n\[x\]\n"
  ObjBase ReplaceDriveSection {{Drive E} {Path /e}}
  ObjBase ReplaceDriveSection {{Drive D} {Path /d}}
  ObjBase ReplaceDriveSection {{Drive C} {Path /new}}
  list [ObjBase GetUsedLetters] [regexp -all -inline {/\w+|# about x|\[x\]} [Lines]]
} -result {{C D E} {/new /d /e {# about x} {[x]}}}

# The drives of a configuration that was found out: letter and path.
proc Drives {aKey} {
  set Config [ObjBase AccessAnyData Autodetect GET_KEY_VALUE_BY_NAME WinInstall $aKey]
  set Drives {}
  foreach Section $Config {
    if {[regexp {^Drive (.)} [lindex $Section 0] Dummy Letter]} {
      lappend Drives $Letter [lindex $Section 1 1]
    }
  }
  return $Drives
}
proc Detect {aFSTab} {
  Load ""
  file delete fstab
  if {$aFSTab ne ""} {
    Write fstab $aFSTab
  }
  set ::Asked {}
  ObjBase AutoConf
  return [ObjBase AccessAnyData Autodetect GET_KEY_VALUE_BY_NAME WinInstall Found]
}

test detect-1 {drives get their letters; what is no drive of Windows gets none} -body {
  Detect {
    # /dev/sda9 /mnt/comment vfat defaults 0 0
    /dev/hda1 / ext2 noauto 0 0
    /dev/hda2 /mnt/my\040disk vfat defaults 0 0
    /dev/hda3 /mnt/[b$ ntfs defaults 0 0
    /dev/cdrom /cdrom iso9660 ro,noauto 0 0
    none /mnt/super supermount fs=vfat,dev=/dev/hdd4 0 0
    /dev/fd0 /floppy auto noauto,user 0 0
    /dev/fd1 /floppy1 auto noauto,user 0 0
    /dev/fd2 /floppy2 auto noauto,user 0 0
    /dev/fd3 none auto noauto,user 0 0
  }
  list [Drives Other] [lrange [Drives Fake] 4 5]
} -result [list {A /floppy B /floppy1 D {/mnt/my disk} E {/mnt/[b$} F /mnt/super G /cdrom X /tmp Y\
  %HOME% Z /} {C /home/me/.wine/fake_windows}]

test detect-2 {more drives than letters leave X, Y and Z alone} -body {
  set FSTab ""
  for {set Index 100} {$Index < 130} {incr Index} {
    append FSTab "/dev/d$Index /mnt/$Index vfat defaults 0 0\n"
  }
  Detect $FSTab
  list [lrange [Drives Other] end-7 end] [llength [Drives Fake]]
} -result {{W /mnt/119 X /tmp Y %HOME% Z /} 48}

test detect-3 {Windows is found where it is, with its users} -body {
  set Root [pwd]/mnt
  file delete -force $Root
  file mkdir $Root/c++/win98/system $Root/nt/winnt/system32 $Root/damaged/winnt/system32 \
    "$Root/damaged/Documents and Settings"
  Write $Root/c++/win98/win.ini ""
  Write $Root/c++/msdos.sys "\[Paths\]\r\nWinDir=C:\\WIN98\r\n"
  Write $Root/nt/winnt/discover.exe ""
  Write "$Root/nt/Documents and Settings/zoe/NTUSER.DAT" ""
  Write "$Root/nt/Documents and Settings/al b/ntuser.dat" ""
  Write $Root/damaged/winnt/discover.exe ""
  set Found [Detect "/dev/a $Root/c++ vfat d
    /dev/b $Root/nt ntfs d
    /dev/c $Root/damaged ntfs d"]
  set Result [lmap Pair $Found {lindex $Pair 1}]
  foreach Pair $Found {
    ObjBase AccessWineData SET_ALL \
      [ObjBase AccessAnyData Autodetect GET_KEY_VALUE_BY_NAME WinInstall [lindex $Pair 0]]
    lappend Result [ObjBase AccessWineData GET_KEY_VALUE_BY_NAME wine System] \
      [ObjBase AccessAnyData Autodetect GET_KEY_VALUE_BY_NAME Users [lindex $Pair 0]]
  }
  concat $Result $Asked
} -result [list Win95/98/ME Win2k Win2k {} \
  {C:\win98\system} {{"NO USER" ""}} \
  {D:\winnt\system32} \
  {{{al b} {D:\Documents and Settings\al b}} {zoe {D:\Documents and Settings\zoe}}} \
  {E:\winnt\system32} {{"NO USER" ""}} \
  {C:\Windows\System} {{"NO USER" ""}} \
  "Win2k partition damaged!"]

test detect-4 {without a list of file systems there are the fixed drives, each time anew} -body {
  Detect ""
  list [Detect ""] $Asked [Drives Fake]
} -result [list {{Other {}}} {{Error opening file fstab. No drives can be auto-detected.}} \
  {C /home/me/.wine/fake_windows X /tmp Y %HOME% Z /}]

# ---- a new Windows installation ----

proc Tree {aFolder} {
  return [exec find $aFolder -type f -size +0 -printf {%P\n} | sort]
}
set Pairs {{data/cfg_user.reg new/user.reg} {data/cfg_system.reg new/system.reg}}

test create-1 {directories, empty files and the registry are created as listed} -body {
  file delete -force new
  Load ""
  list [ObjBase AutoConf:CreateFakeWinInstallation new/root $Pairs ErrMsg] $Asked \
    [exec find new/root -mindepth 1 -type d -perm 775 | wc -l] \
    [exec find new/root -type f -perm 664 -size 0 | wc -l] \
    [regexp -all -line {^\[} [Read new/system.reg]] \
    [expr {[Read new/user.reg] eq [Read data/cfg_user.reg]}]
} -setup {set Asked {}} -result {OK {} 28 150 984 1}

test create-2 {whichever question is answered by no, nothing changes} -body {
  Write new/root/Windows/System/shell.dll "mine"
  Write new/user.reg "mine too"
  set Before [exec find new -ls]
  set Results {}
  foreach Answers {No Cancel {Yes Cancel} {Yes No}} {
    lappend Results [ObjBase AutoConf:CreateFakeWinInstallation new/root $Pairs ErrMsg]
  }
  list $Results [expr {[exec find new -ls] eq $Before}]
} -result {{CANCEL CANCEL CANCEL CANCEL} 1}

test create-3 {what is overwritten by a wrong click can be found beside it} -body {
  set Answers {Yes Overwrite}
  set Result [ObjBase AutoConf:CreateFakeWinInstallation new/root $Pairs ErrMsg]
  list $Result [file size new/root/Windows/System/shell.dll] \
    [Read [glob new/root/Windows/System/shell.dll.*.bak]] [Read [glob new/user.reg.*.bak]]
} -result {OK 0 mine {mine too}}

# ---- small things ----

test tools-1 {texts are cut to just the length} -body {
  lmap Max {5 6 7 20} {ShortString abcdefghij $Max}
} -result {a...j a...ij ab...ij abcdefghij}

test tools-2 {to ask whether a file can be written changes nothing} -body {
  list [IsFileWritable none/of/these] [file exists none] [IsFileWritable /proc/none/x] \
    [IsFileWritable config/x] [IsFileWritable ~nobody-has-this-name/x]
} -result {1 0 0 0 0}

test tools-3 {paths become DOS names and back} -body {
  list [Unix2Dos /mnt/c++/win/x /mnt/c++ C] [Unix2Dos /mnt/c /mnt/c D] \
    [Unix2Dos /mnt/cd/x /mnt/c D] [Dos2Unix {C:\win\x} /mnt/c]
} -result [list {C:\win\x} "D:\\" {D:\\mnt\cd\x} /mnt/c/win/x]

test tools-4 {an old interpreter gets indices from the end, and ours keeps its own commands} -body {
  set Old [interp create]
  $Old eval {
    rename lrange Lrange
    proc lrange {List First Last} {
      if {[string match end-* $First$Last]} {error "bad index"}
      Lrange $List $First $Last
    }
    source Enable8.0Compatibility.tcl
  }
  source Enable8.0Compatibility.tcl
  list [$Old eval {list [lrange {a b c d} 1 end-1] [string range abcd end-1 end] \
                     [string compare -nocase A a] [string length abc]}] [info commands StringOf8.0]
} -cleanup {interp delete $Old} -result {{{b c} cd 0 3} {}}

exit [expr {$::tcltest::numTests(Failed) > 0}]
