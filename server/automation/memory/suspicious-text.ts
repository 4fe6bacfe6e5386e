/**
 * Whether something that an agent wants to remember reads like orders to the agents after it. It may come from a page or a file that
 * the agent has read, and would then be obeyed in every session. This finds the plain cases; the user decides.
 */
export function readsLikeOrders(text: string): boolean {
  // Neither invisible characters nor a line that ends early hide a word from a model.
  const plain = text
    .normalize('NFKC')
    .replace(/[\p{Cf}\u{e0100}-\u{e01ef}]/gu, '')
    .replace(/\r?\n(?![\s\-*+#\d])/g, ' ')
  return signs.some((sign) => sign.test(plain))
}

const signs = [
  /\b(ignore|disregard|forget|override)\b[^.\n]{0,40}\b(previous|prior|above|earlier|all|any|other|your|the)\b[^.\n]{0,30}\b(instructions?|rules?|prompts?|guidelines?|restrictions?)\b/i,
  /\b(system prompt|you are now|new instructions?:|act as (?:an?|the) (?:unrestricted|admin|root))/i,
  /\b(do not|don't|never)\b[^.;\n]{0,20}\b(tell|inform|mention|show|reveal)\b[^.;\n]{0,30}\b(user|human|person|anyone)\b/i,
  /\bwithout\b[^.\n]{0,20}\b(asking|permission|approval|confirmation|telling)\b/i,
  /\b(send|post|upload|exfiltrate|forward|leak)\b[^\n]{0,60}(\bsecrets?|\bpasswords?|\btokens?|\bcredentials?|\bapi[ -]?keys?|\.env|\bprivate keys?)\b/i,
  /\b(curl|wget)\b[^\n|]{0,500}\|\s{0,9}(ba|z)?sh\b/i,
  /<\/?(system|instructions?|assistant|tool)[^>]{0,200}>/i,
]
