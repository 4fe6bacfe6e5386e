/** Behind a picture that may be transparent: in every theme black lines stand out from it, and white ones. */
export const pictureGround = 'bg-[repeating-conic-gradient(#858585_0_25%,#949494_0_50%)] bg-size-[16px_16px]'
