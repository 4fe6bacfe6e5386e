/** Something that goes out with the next message. */
export type AttachedFile = {
  id: string
  /** Empty where only the address counts. */
  file: File
  /** Only a chip so far, with nothing to send: `file` is what the user chose, or `dataUrl` says where the file of an earlier prompt lies. */
  isConverting?: boolean
  /** What is sent: a data: or file: address. */
  dataUrl: string
  mimeType: string
  filename: string
  /** Bytes. */
  size: number
  source: 'local' | 'server' | 'vscode'
  /** Where a restored attachment came from, or a file lies that the text names. */
  serverPath?: string
  vscodePath?: string
  vscodeSource?: 'file' | 'selection'
  /** The same for all that was made of one document: its text and its images. */
  sourceDocumentId?: string
}

/** A part of a message that the agent reads and the user does not see. */
export type SyntheticPart = { text: string; synthetic: true; attachments?: AttachedFile[] }
