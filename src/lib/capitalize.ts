/** `language`: that of the text. A Turkish i becomes İ. Names are the same in all languages. */
export function capitalize(text: string, language = 'en'): string {
  return text.charAt(0).toLocaleUpperCase(language) + text.slice(1)
}
