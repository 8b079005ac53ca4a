// What the program shows before any server runs.
        .section .rodata
        .balign 8
        .globl corvid_first_page, corvid_first_page_end, corvid_icon, corvid_icon_end
corvid_first_page:
        .incbin FIRST_PAGE
corvid_first_page_end:
corvid_icon:
        .incbin ICON
corvid_icon_end:

        .section .note.GNU-stack,"",%progbits
