import { enterSelectionOffer } from '../../shell/shortcuts/selection-offer'

// The one selection of the window that is on offer for a message. The window's keys ask here before they do anything else.

type Offer = { add(): void; dismiss(): void }

let current: Offer | null = null
let generation = 0

export const SelectionOfferStore = {
  /** Answers how to take the offer back. */
  offer(offer: Offer): () => void {
    current = offer
    generation++
    return () => void (current = current === offer ? null : current)
  },
  isOffered: () => current !== null,
  getGeneration: () => generation,
  dismiss: () => answer('dismiss'),
  addToChat: () => answer('add'),
}

/** Answers whether there was an offer. */
function answer(choice: keyof Offer): boolean {
  const offer = current
  current = null
  offer?.[choice]()
  return offer !== null
}

enterSelectionOffer(SelectionOfferStore)
