// The block that pack_files.cpp writes. As C arrays the files would slow every build.
        .section .rodata
        .balign 8
        .globl corvid_packed_files
corvid_packed_files:
        .incbin PACKED_FILES

        .section .note.GNU-stack,"",%progbits
