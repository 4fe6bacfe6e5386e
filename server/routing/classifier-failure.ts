/*
 * Turns the reason why a classifier gave no usable answer into an error with a readable sentence,
 * keeping the details in `trouble`.
 */
import type { ClassifierTrouble } from '../../src/contract/routing'

/**
 * A new reason doesn't compile until it has a sentence here.
 */
const sentences: Record<ClassifierTrouble['reason'], string> = {
  unavailable: 'No classifier is set up.',
  timeout: 'The classifier takes too long to answer.',
  unparsable: 'The answer of the classifier cannot be read.',
  network: 'The classifier cannot be reached.',
  http: 'The classifier refused the request.',
}

/** A failure whose message is for the user. */
export class ClassifierFailure extends Error {
  constructor(readonly trouble: ClassifierTrouble) {
    super(sentences[trouble.reason])
    this.name = 'ClassifierFailure'
  }
}
