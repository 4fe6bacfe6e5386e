/** Where the programs that go by these files fetch their packages. */
const sources: readonly (readonly [file: RegExp, domains: readonly string[]])[] = [
  [/^package\.json$/, ['npmjs.org']],
  [/^(yarn\.lock|\.yarnrc\.yml)$/, ['yarnpkg.com']],
  [/^(requirements.*\.txt|pyproject\.toml|setup\.py|Pipfile)$/, ['pypi.org', 'files.pythonhosted.org']],
  [/^Cargo\.toml$/, ['crates.io']],
  [/^go\.mod$/, ['proxy.golang.org', 'sum.golang.org']],
  [/^Gemfile$/, ['rubygems.org']],
  [/^composer\.json$/, ['packagist.org']],
  [/^(pom\.xml|build\.gradle(\.kts)?)$/, ['repo.maven.apache.org']],
  [/^.+\.(csproj|sln)$/, ['api.nuget.org']],
]

/** What a project with these files at its top will need to install anything. */
export function suggestDomains(files: readonly string[]): string[] {
  return sources.flatMap(([file, domains]) => (files.some((name) => file.test(name)) ? domains : []))
}
