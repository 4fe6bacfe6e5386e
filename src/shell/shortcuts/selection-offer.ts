/** Text that the user has selected and may take into a message. The chat enters it, since it knows its texts. */
export type SelectionOffer = {
  isOffered(): boolean
  /** Another number for each selection that is offered. */
  getGeneration(): number
  /** Answers whether there was an offer. */
  dismiss(): boolean
  addToChat(): unknown
}

let offer: SelectionOffer | null = null

export function enterSelectionOffer(entered: SelectionOffer): void {
  offer = entered
}

export function getSelectionOffer(): SelectionOffer | null {
  return offer
}
