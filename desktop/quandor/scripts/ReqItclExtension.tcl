# Loads the extensions that the wizard is written with. The program that carries the wizard has the
# first two built in, and a command by which one knows it.
source auto_path.tcl
set Extensions {Itcl 3 Itk 3 Iwidgets 4}
if {[info commands Et_NewBuiltinFile] ne ""} {
  set Extensions {Iwidgets 4}
}
foreach {aExt Version} $Extensions {
  if {[catch {package require $aExt $Version} aErrMsg]} {
    puts $aErrMsg
    tk_messageBox -title "Quandor startup error" -icon error -type ok -message \
      "Failed to load $aExt extension:\n\n$aErrMsg\n\nSee README.TXT file for more information."
    exit 1
  }
}
source auto_path.tcl
namespace import -force itcl::*
