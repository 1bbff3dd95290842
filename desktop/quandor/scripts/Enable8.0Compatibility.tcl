# Old interpreters don't know indices such as "end-1", nor `string compare -nocase`. There `string`
# and `lrange` are wrapped; others keep their own.

if {[catch {lrange {a b} end-1 end}] || [catch {string compare -nocase a A}]} {
  rename string StringOf8.0
  rename lrange LrangeOf8.0

  # The number for an index into aLength elements.
  proc IndexOf8.0 {aIndex aLength} {
    if {[regexp {^end-([0-9]+)$} $aIndex Dummy Back]} {
      return [expr {$aLength - 1 - $Back}]
    }
    return $aIndex
  }

  proc lrange {aList aFirst aLast} {
    set Length [llength $aList]
    return [LrangeOf8.0 $aList [IndexOf8.0 $aFirst $Length] [IndexOf8.0 $aLast $Length]]
  }

  proc string {aCommand args} {
    if {$aCommand == "compare" && [lindex $args 0] == "-nocase"} {
      return [StringOf8.0 compare [StringOf8.0 tolower [lindex $args 1]] \
                [StringOf8.0 tolower [lindex $args 2]]]
    }
    if {$aCommand == "index" || $aCommand == "range"} {
      set Length [StringOf8.0 length [lindex $args 0]]
      set Indices {}
      foreach Index [LrangeOf8.0 $args 1 end] {
        lappend Indices [IndexOf8.0 $Index $Length]
      }
      return [eval [list StringOf8.0 $aCommand [lindex $args 0]] $Indices]
    }
    return [uplevel 1 [list StringOf8.0 $aCommand] $args]
  }
}
