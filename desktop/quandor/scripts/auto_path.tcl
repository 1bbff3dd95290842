# Where the widget library lies inside the program. Plain Tcl finds an installed one by itself.
if {[file exists ../tcltk-quandor-0.7/local/lib/iwidgets/iwidgets.tcl]} {
  set ::auto_path {
    ../tcltk-quandor-0.7/local/lib/iwidgets
    ../tcltk-quandor-0.7/local/lib/iwidgets/scripts
  }
}
