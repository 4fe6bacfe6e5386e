import type { Turn } from '../runs/turn'

/**
 * A script is what a model might do with one prompt, written down: it thinks, talks and calls tools through `turn`, and
 * reads their results like any other value. Everything it calls really happens, so it changes files only below
 * `morvalen-demo/`. How quickly it goes is the model's affair, not the script's.
 */
export type Script = {
  /** What comes behind `/show`. */
  name: string
  title: string
  /** How further words are used, if they are. */
  parameters?: string
  play(turn: Turn, parameters: string[]): Promise<void>
}
