/* Entered from a jump whose function isn't bound yet, with the function's number on the stack above the return
   address and its library in r11. Saves every register that can carry an argument, asks for the address and goes on
   there as if the caller had called it. Vector arguments are saved whole: in 64 bytes where the processor has such
   registers, else in 32. */

	.text
	.hidden	ozr_late_bind
	.hidden	ozr_late_wide_vectors
	.globl	ozr_late_binder
	.hidden	ozr_late_binder
	.type	ozr_late_binder, @function
ozr_late_binder:
	pushq	%rbp
	movq	%rsp, %rbp
	pushq	%rdi
	pushq	%rsi
	pushq	%rdx
	pushq	%rcx
	pushq	%r8
	pushq	%r9
	pushq	%rax
	pushq	%r10
	subq	$512, %rsp
	andq	$-64, %rsp
	cmpb	$0, ozr_late_wide_vectors(%rip)
	je	1f
	.irp	n, 0, 1, 2, 3, 4, 5, 6, 7
	vmovups	%zmm\n, 64*\n(%rsp)
	.endr
	jmp	2f
1:
	.irp	n, 0, 1, 2, 3, 4, 5, 6, 7
	vmovups	%ymm\n, 64*\n(%rsp)
	.endr
2:
	movq	%r11, %rdi
	movq	8(%rbp), %rsi
	call	ozr_late_bind
	movq	%rax, %r11
	cmpb	$0, ozr_late_wide_vectors(%rip)
	je	3f
	.irp	n, 0, 1, 2, 3, 4, 5, 6, 7
	vmovups	64*\n(%rsp), %zmm\n
	.endr
	jmp	4f
3:
	.irp	n, 0, 1, 2, 3, 4, 5, 6, 7
	vmovups	64*\n(%rsp), %ymm\n
	.endr
4:
	leaq	-64(%rbp), %rsp
	popq	%r10
	popq	%rax
	popq	%r9
	popq	%r8
	popq	%rcx
	popq	%rdx
	popq	%rsi
	popq	%rdi
	popq	%rbp
	addq	$8, %rsp
	jmp	*%r11
	.size	ozr_late_binder, .-ozr_late_binder

	.section .note.GNU-stack,"",@progbits
