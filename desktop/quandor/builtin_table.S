# The files inside the program, as builtin_files.h declares them.

        .macro  builtin_file name, path
        .section .rodata
1:      .asciz  "\name"
2:      .incbin "\path"
3:      .byte   0
        .data
        .quad   1b, 2b
        .int    3b - 2b, 0
        .quad   0
        .endm

        .data
        .balign 8
        .globl  BuiltinFileTable, BuiltinFileTableEnd
BuiltinFileTable:
        .include "builtin_files.inc"
BuiltinFileTableEnd:

        .section .rodata
        .globl  ConsoleScript, ConsoleScriptEnd
ConsoleScript:
        .incbin "console.tcl"
ConsoleScriptEnd:
        .byte   0

        .section .note.GNU-stack, "", @progbits
