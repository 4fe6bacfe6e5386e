import { SettingsCardRow } from './settings-card'

/** In place of rows: why there are none, or that they are on their way. */
export function NoteRow({ text }: { text: string }) {
  return <SettingsCardRow label={<span className="font-normal text-muted-foreground">{text}</span>} />
}
