/**
 * Of all windows one speaks or listens, the one that began last: a microphone would write down what another window reads.
 * `onLost`: another one begins. The answer ends the turn.
 */
export function takeVoiceTurn(onLost: () => void): () => void {
  const channel = new BroadcastChannel('morvalen-voice')
  channel.onmessage = onLost
  channel.postMessage('begins')
  return () => channel.close()
}
