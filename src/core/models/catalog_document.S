// As a C array the document would slow every build.
        .section .rodata
        .globl corvid_model_catalog, corvid_model_catalog_end
corvid_model_catalog:
        .incbin CATALOG
corvid_model_catalog_end:

        .section .note.GNU-stack,"",%progbits
