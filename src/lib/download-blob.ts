/** Hands the content to the browser as a download. */
export function downloadBlob(content: Blob, name: string): void {
  const address = URL.createObjectURL(content)
  const link = document.createElement('a')
  link.href = address
  link.download = name
  document.body.append(link)
  link.click()
  link.remove()
  // Safari reads the address only when the user has allowed the download.
  setTimeout(() => URL.revokeObjectURL(address), 60_000)
}
