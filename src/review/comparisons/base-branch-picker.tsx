/*
 * Lists the branches that the git store knows for a folder, without the checked out one, and
 * stores which of them is to be the base of the comparison. Names become full refs first: the
 * search runs over their short labels, while the override store gets the ref itself, or null for
 * the automatic entry. A pick is not returned to the parent. useComparisonBase reads the override,
 * and its result comes back in as `base`.
 */
import { useState } from 'react'
import { useGitStore } from '../../git/state/git-store'
import { useI18n } from '../../i18n/i18n-provider'
import { normalizePath } from '../../lib/paths'
import { fuzzyFilter } from '../../ui/fuzzy'
import { Icon } from '../../ui/icons/icon'
import { CommandEmpty, CommandGroup, CommandItem } from '../../ui/popups/command'
import { setBaseBranchOverride } from './base-branch-override-store'
import { formatBranchRefLabel } from './comparison'
import { ComparisonPicker } from './comparison-picker'
import type { ComparisonBase } from './use-comparison-base'

type BaseBranchPickerProps = { directory: string; branch: string; base: ComparisonBase }

/** Which branch the checked out one is compared with. */
export function BaseBranchPicker({ directory: path, branch, base }: BaseBranchPickerProps) {
  const { t } = useI18n()
  // The store's folders and the overrides are looked up by normalized path, in useComparisonBase
  // as well, so the raw prop would miss them.
  const directory = normalizePath(path)
  const [query, setQuery] = useState('')
  const all = useGitStore((state) => state.directories.get(directory)?.branches)?.all ?? []
  // `filter` makes a new array, so `sort` doesn't reorder the one that the store holds.
  const options = all
    .filter((name) => name !== branch)
    .sort()
    .map((name) => {
      // `main` becomes `refs/heads/main`, and `remotes/origin/main` becomes
      // `refs/remotes/origin/main`. useComparisonBase builds its refs by the same rule and
      // compares them as strings, so a change here has to be made there too.
      const ref = name.startsWith('remotes/') ? `refs/${name}` : `refs/heads/${name}`
      return { ref, label: formatBranchRefLabel(ref) }
    })
  const found = fuzzyFilter(options, query, ({ label }) => [label])
  const label = base.ref ? formatBranchRefLabel(base.ref) : t('gitView.pr.field.baseBranch')
  return (
    <ComparisonPicker
      icon="git-branch"
      label={label}
      description={t('common.labelled', { label: t('gitView.pr.field.baseBranch'), value: label })}
      searchLabel={t('diffView.branch.search')}
      {...{ query, setQuery }}
    >
      {(close) => {
        const choose = (ref: string | null) => {
          // Null is passed for the automatic entry, a full ref for a branch.
          setBaseBranchOverride(directory, branch, ref)
          close()
        }
        return (
          <>
            <CommandEmpty>{t('gitView.branch.empty')}</CommandEmpty>
            <CommandGroup>
              {!query.trim() && (
                <CommandItem value="automatic" onSelect={() => choose(null)}>
                  <span className="flex-1">{t('gitView.branch.comparisonBaseAutomatic')}</span>
                  {!base.isChosen && <Icon name="check" className="shrink-0" />}
                </CommandItem>
              )}
              {found.map(({ ref, label: name }) => (
                <CommandItem key={ref} value={ref} title={ref} onSelect={() => choose(ref)}>
                  <bdi className="min-w-0 flex-1 truncate">{name}</bdi>
                  {base.isChosen && base.ref === ref && <Icon name="check" className="shrink-0" />}
                </CommandItem>
              ))}
            </CommandGroup>
          </>
        )
      }}
    </ComparisonPicker>
  )
}
