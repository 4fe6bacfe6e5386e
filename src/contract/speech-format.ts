// The form in which speech travels. The browser's audio thread reads it, too: nothing large may come along.

/** Samples a second, of 16 bits each. */
export const speechRate = 16_000
/** Seconds of one recording that the server listens to. */
export const longestSpeech = 30 * 60

export const speechFormat = { encoding: 'pcm_s16le', sampleRate: speechRate, channels: 1 } as const
