import { lateWork } from '../late-work'

export type ViewedTurn = { directory: string; session: string; time: number }

/** Tells OpenCode that the user has seen this end of a turn, so that other devices need not point it out. */
export function reportViewedTurn(turn: ViewedTurn): void {
  void lateWork.load().then((work) => work?.reportOnceAttended(turn))
}
