/** Compares the three numbers. */
export function isOlder(version: string, required: string | undefined): boolean {
  if (!required) return false
  const numbers = (text: string) => text.split(/[.-]/).slice(0, 3).map(Number)
  const [own, needed] = [numbers(version), numbers(required)]
  const first = [0, 1, 2].find((place) => own[place] !== needed[place])
  return first !== undefined && own[first]! < needed[first]!
}

/** Of names such as "v1.2.0". What was only tried out has more than three numbers. */
export function findNewestVersion(names: readonly string[]): string | undefined {
  const versions = names.filter((name) => /^v?\d+\.\d+\.\d+$/.test(name))
  return versions.reduce<string | undefined>(
    (newest, name) => (newest === undefined || isOlder(newest.replace('v', ''), name.replace('v', '')) ? name : newest),
    undefined,
  )
}
