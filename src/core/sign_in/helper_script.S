# As a text in the code it could not be run by hand.
        .section .rodata
        .globl corvid_sign_in_helper, corvid_sign_in_helper_end
corvid_sign_in_helper:
        .incbin SIGN_IN_HELPER
corvid_sign_in_helper_end:

        .section .note.GNU-stack,"",%progbits
