import { Icon } from '../../../ui/icons/icon'
import { Input } from '../../../ui/input'

type SearchFieldProps = { value: string; label: string; className?: string; onChange: (value: string) => void }

/** Over a list on a page. Escape empties it before it closes anything. */
export function SearchField({ value, label, className, onChange }: SearchFieldProps) {
  return (
    <div className={`relative flex items-center ${className ?? ''}`}>
      <Icon name="search" className="pointer-events-none absolute start-2.5 size-3.5 text-muted-foreground" />
      <Input
        type="search"
        aria-label={label}
        placeholder={label}
        value={value}
        className="ps-8"
        onChange={(event) => onChange(event.target.value)}
        onKeyDown={(event) => {
          if (event.key !== 'Escape' || !value) return
          event.stopPropagation()
          event.preventDefault()
          onChange('')
        }}
      />
    </div>
  )
}
