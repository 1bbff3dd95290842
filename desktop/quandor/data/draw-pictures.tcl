# Draws the wizard's pictures.
#   tclsh draw-pictures.tcl FOLDER

# ---- shapes; a picture is one text in ImageMagick's drawing language ----

proc Draw {args} {
  append ::Drawing [join $args " "] \n
}

proc Box {x y w h Fill {Radius 0}} {
  set Right [expr {$x + $w - 1}]
  set Bottom [expr {$y + $h - 1}]
  Draw stroke none fill '$Fill'
  if {$Radius == 0} {
    Draw rectangle $x,$y $Right,$Bottom
  } else {
    Draw roundrectangle $x,$y $Right,$Bottom $Radius,$Radius
  }
}

proc Text {x y Size Color Text {Font DejaVu-Sans} {Anchor start}} {
  Draw stroke none fill '$Color' font '$Font' font-size $Size text-anchor $Anchor text $x,$y '$Text'
}

# A box that stands out of the surface, or lies in it.
proc Raised {x y w h {Light white} {Dark #606060} {Fill #c0c0c0}} {
  Box $x $y $w $h $Dark
  Box $x $y [expr {$w - 1}] [expr {$h - 1}] $Light
  Box [expr {$x + 1}] [expr {$y + 1}] [expr {$w - 2}] [expr {$h - 2}] $Fill
}

proc Sunken {x y w h {Fill white}} {
  Raised $x $y $w $h #606060 white $Fill
}

# Lines that look like text from afar.
proc Writing {x y w Lines {Color #9aa0a8}} {
  for {set Line 0} {$Line < $Lines} {incr Line} {
    set Percent [lindex {100 86 94 62} [expr {$Line % 4}]]
    Box $x [expr {$y + 8 * $Line}] [expr {$w * $Percent / 100}] 3 $Color
  }
}

# ---- windows ----

proc Window31 {x y w h Title {Bar #000080}} {
  Box $x $y $w $h black
  Box [expr {$x + 1}] [expr {$y + 1}] [expr {$w - 2}] [expr {$h - 2}] #c0c0c0
  Box [expr {$x + 4}] [expr {$y + 4}] [expr {$w - 8}] [expr {$h - 8}] black
  Box [expr {$x + 5}] [expr {$y + 23}] [expr {$w - 10}] [expr {$h - 28}] white
  Box [expr {$x + 5}] [expr {$y + 5}] [expr {$w - 10}] 17 $Bar
  Box [expr {$x + 5}] [expr {$y + 5}] 17 17 #c0c0c0
  Box [expr {$x + 9}] [expr {$y + 12}] 10 3 black
  foreach {Right Base Tip} {22 16 11 40 11 16} {
    set Left [expr {$x + $w - $Right}]
    Raised $Left [expr {$y + 5}] 17 17
    Draw fill black polygon [expr {$Left + 4}],[expr {$y + $Base}] \
      [expr {$Left + 12}],[expr {$y + $Base}] \
      [expr {$Left + 8}],[expr {$y + $Tip}]
  }
  Text [expr {$x + $w / 2 - 8}] [expr {$y + 18}] 11 [expr {$Bar eq "white" ? "black" : "white"}] \
    $Title DejaVu-Sans-Bold middle
}

proc Window95 {x y w h Title {Bar #000080}} {
  Raised $x $y $w $h white black
  Box [expr {$x + 3}] [expr {$y + 3}] [expr {$w - 6}] 18 $Bar
  Text [expr {$x + 8}] [expr {$y + 16}] 11 white $Title DejaVu-Sans-Bold
  foreach {Right Sign} {19 x 37 o 53 _} {
    set Left [expr {$x + $w - $Right}]
    Raised $Left [expr {$y + 5}] 15 14
    Draw stroke black stroke-width 1.5 fill none
    switch $Sign {
      x {Draw line [expr {$Left + 4}],[expr {$y + 9}] [expr {$Left + 10}],[expr {$y + 15}] \
              line [expr {$Left + 10}],[expr {$y + 9}] [expr {$Left + 4}],[expr {$y + 15}]}
      o {Draw rectangle [expr {$Left + 3}],[expr {$y + 8}] [expr {$Left + 10}],[expr {$y + 15}]}
      _ {Draw line [expr {$Left + 4}],[expr {$y + 15}] [expr {$Left + 9}],[expr {$y + 15}]}
    }
    Draw stroke none
  }
}

# A window in the frame of the user's own desktop.
proc WindowX {x y w h Title {Bar #3b6fb5}} {
  Box [expr {$x + 3}] [expr {$y + 4}] $w $h #00000038 6
  Box $x $y $w $h $Bar 6
  Box [expr {$x + 2}] [expr {$y + 20}] [expr {$w - 4}] [expr {$h - 22}] #f4f5f7
  Text [expr {$x + $w / 2}] [expr {$y + 14}] 11 white $Title DejaVu-Sans-Bold middle
  foreach {Right Color} {12 #f0c8c0 26 #c8d8f0 40 #c8d8f0} {
    Draw fill '$Color' circle [expr {$x + $w - $Right}],[expr {$y + 10}] \
      [expr {$x + $w - $Right + 4}],[expr {$y + 10}]
  }
}

proc Icon {x y Color Name {TextColor black}} {
  Box [expr {$x - 13}] $y 27 22 #404040 2
  Box [expr {$x - 12}] [expr {$y + 1}] 25 20 $Color 2
  Box [expr {$x - 12}] [expr {$y + 1}] 25 5 #ffffffa0 2
  Text $x [expr {$y + 35}] 10 $TextColor $Name DejaVu-Sans middle
}

# ---- pictures: name, size, background, contents ----

set Desk {gradient:#5d7fa8-#86a3c4}

set Pictures {
  marlspin_logo 262x103 {gradient:#ffffff-#e9eef6} {
    foreach {Radius Color} {36 #24509c 27 #e9eef6 20 #c8782a 11 #e9eef6 5 #24509c} {
      Draw fill '$Color' circle 52,51 [expr {52 + $Radius}],51
    }
    Draw fill none stroke #e9eef6 stroke-width 5 path 'M 52,51 C 62,30 84,34 92,22' stroke none
    Text 100 57 27 #24509c Marlspin DejaVu-Sans-Bold
    Text 101 74 11 #5a6270 "software for musicians"
  }
  win311 468x250 {xc:#a8b4c0} {
    Window31 14 10 440 196 "Program Manager"
    Text 26 46 11 black "File   Options   Window   Help"
    Box 19 52 430 149 #dfe3e8
    Window31 28 60 232 132 "Main"
    foreach {x Color Name} {66 #f0d060 Files 144 #70a0d0 Control 222 #d08080 Print} {
      Icon $x 92 $Color $Name
    }
    foreach {x Color Name} {66 #80c080 Setup 144 #b090d0 Clipboard} {
      Icon $x 140 $Color $Name
    }
    Window31 230 88 212 106 "Accessories" #808080
    foreach {x Color Name} {268 #f0f0f0 Write 336 #70c0c0 Paint 404 #e0a060 Clock} {
      Icon $x 124 $Color $Name
    }
    Icon 44 210 #f0d060 ""
    Icon 92 210 #70a0d0 ""
  }
  win95 473x255 {xc:#008080} {
    foreach {y Color Name} {10 #d8d8d8 Computer 62 #70a0d0 Network 114 #f0f0f0 Recycled} {
      Icon 40 $y $Color $Name white
    }
    Window95 150 16 300 150 "My Documents" #808080
    Window95 92 44 292 168 "Letter"
    Text 102 80 11 black "File   Edit   View   Help"
    Sunken 97 87 282 120
    Writing 108 98 240 9 #707070
    Raised 0 227 473 28 white #606060
    Raised 4 231 62 20 white black
    foreach {x y Color} {9 235 #d04030 16 235 #40a040 9 242 #3060c0 16 242 #e0b030} {
      Box $x $y 6 6 $Color
    }
    Text 27 245 11 black Start DejaVu-Sans-Bold
    Sunken 72 231 110 20 #d4d4d4
    Text 80 245 11 black Letter DejaVu-Sans-Bold
    Sunken 408 231 60 20 #c0c0c0
    Text 438 245 11 black 10:24 DejaVu-Sans middle
  }
  managed 472x155 $Desk {
    WindowX 24 16 200 104 "Terminal"
    Box 28 38 192 80 #20242c
    Writing 36 46 150 6 #88b088
    WindowX 180 34 264 106 "Windows program"
    Writing 196 66 224 7
  }
  unmanaged 472x155 $Desk {
    WindowX 24 16 200 104 "Terminal"
    Box 28 38 192 80 #20242c
    Writing 36 46 150 6 #88b088
    Window95 180 34 264 106 "Windows program"
    Sunken 186 58 252 76
    Writing 196 68 224 7
  }
  desktop 472x155 $Desk {
    WindowX 14 12 130 100 "Terminal"
    Box 18 34 122 76 #20242c
    Writing 26 42 90 6 #88b088
    WindowX 110 8 348 140 "Wine desktop"
    Box 112 28 344 118 #008080
    Window95 130 38 170 82 "Program one" #808080
    Window95 196 58 236 78 "Program two"
    Sunken 202 82 224 48
    Writing 212 90 196 4
  }
  wine 186x232 {gradient:#f3e4e8-#c9a3b0} {
    Box 26 24 134 112 #ffffffb0 8
    foreach {x y} {34 32 96 32 34 83 96 83} {
      Box $x $y 56 45 #b8cbe4 3
      Box $x $y 56 14 #d8e4f4 3
    }
    Draw fill #00000028 ellipse 93,212 52,8 0,360
    Draw fill #ffffffd0 stroke #8a5a68 stroke-width 2 \
      path 'M 58,60 C 52,112 66,138 93,140 C 120,138 134,112 128,60 Z'
    Draw stroke none fill #8e1836 path 'M 58,86 C 58,116 70,135 93,136 C 116,135 128,116 128,86 Z'
    Draw fill #b23a58 ellipse 93,86 35,6 0,360
    Draw fill #ffffff60 path 'M 66,92 C 67,112 73,122 80,127 C 74,116 72,104 72,92 Z'
    Box 90 139 7 62 #d9b8c2
    Draw fill #d9b8c2 stroke #8a5a68 stroke-width 1.5 ellipse 93,205 34,7 0,360 stroke none
  }
  quandrel 48x48 {xc:#eceef1} {
    Box 3 5 42 38 #24509c 5
    Box 6 14 36 26 white
    Draw fill #8e1836 path 'M 16,18 C 15,28 19,32 24,32 C 29,32 33,28 32,18 Z'
    Box 23 31 2 6 #8e1836
    Box 18 36 12 2 #8e1836
  }
}

foreach {File Size Background Contents} $Pictures {
  set Drawing ""
  eval $Contents
  exec convert -size $Size [subst $Background] -draw $Drawing -depth 8 \
    ppm:[file join [lindex $argv 0] img_$File.ppm]
}
