/*
 * Finds the grammar for a path in two tables, one of whole file names and one of extensions. Both
 * are written by language, with the words that lead to it in one string, and are turned round once
 * when the module loads, so that a lookup goes from word to language. Whole names are asked first,
 * as they are the more exact. A path found in neither gives null, which callers must expect.
 */
import { invertWordLists } from './word-lists'

/**
 * For names whose ending says nothing or something else: "cmakelists.txt" would be plain text by
 * its extension, and "local" in ".env.local" is in no list. Words must be in lower case, since the
 * path is lowered before it is looked up.
 */
const languageOfName = invertWordLists({
  dockerfile: 'dockerfile', makefile: 'makefile gnumakefile', cmake: 'cmakelists.txt',
  ruby: 'gemfile rakefile podfile vagrantfile guardfile brewfile fastfile appfile matchfile pluginfile scanfile snapfile gemfile.lock',
  text: '.gitignore .gitattributes .browserslistrc codeowners bun.lockb', ini: '.gitmodules .editorconfig .npmrc',
  yaml: '.yarnrc procfile yarn.lock pnpm-lock.yaml pubspec.lock',
  json: '.prettierrc .eslintrc .babelrc package-lock.json composer.lock packages.lock.json bun.lock',
  jsonc: 'tsconfig.json jsconfig.json', bash: '.env .env.local .env.development .env.production .env.test',
  toml: 'cargo.lock poetry.lock',
})

/**
 * Extensions stand here without their dot. Some dot-files are found this way too: ".dockerignore"
 * is looked up as "dockerignore". A word belongs under one language only, as a lookup gives a
 * single answer.
 */
const languageOfExtension = invertWordLists({
  javascript: 'js mjs cjs', jsx: 'jsx', typescript: 'ts mts cts', tsx: 'tsx',
  html: 'html htm xhtml vue svelte astro ejs cshtml razor jsp gohtml tmpl eex heex leex', handlebars: 'hbs handlebars mustache',
  twig: 'njk jinja jinja2 j2 nunjucks twig', liquid: 'liquid', css: 'css pcss postcss', scss: 'scss', sass: 'sass', less: 'less',
  stylus: 'styl stylus', json: 'json jsonc json5 jsonl ndjson geojson webmanifest code-workspace har ipynb gltf tfstate tsbuildinfo excalidraw',
  yaml: 'yaml yml kubeconfig ansible', toml: 'toml',
  xml: 'xml xsl xslt xsd dtd plist svg rss atom xaml csproj vbproj fsproj props targets nuspec resx wxs storyboard xib drawio dio',
  ini: 'ini cfg conf config service desktop', properties: 'properties', bash: 'env sh bash zsh fish ksh csh tcsh',
  text: 'csv tsv sum dockerignore rst org txt text rtf', python: 'py pyw pyx pxd pxi pyi gyp gypi bzl',
  ruby: 'rb rake gemspec ru podspec thor jbuilder rabl builder', erb: 'erb', php: 'php phtml php3 php4 php5 php7 phps tpl ctp phpt inc',
  java: 'java', kotlin: 'kt kts', scala: 'scala sc', groovy: 'groovy gradle gvy gy gsh', c: 'c h',
  cpp: 'cpp cc cxx c++ hpp hxx hh h++ ino', objectivec: 'm mm', csharp: 'cs csx cake', fsharp: 'fs fsx fsi', vbnet: 'vb', go: 'go mod',
  rust: 'rs', swift: 'swift', dart: 'dart', lua: 'lua', perl: 'pl pm pod t', r: 'r rnw', markdown: 'rmd md mdx markdown mdown mkd',
  julia: 'jl', haskell: 'hs lhs', elixir: 'ex exs', erlang: 'erl hrl', clojure: 'clj cljs cljc edn', lisp: 'lisp cl el',
  scheme: 'scm ss rkt', ocaml: 'ml mli', reason: 're rei', nim: 'nim nims nimble', zig: 'zig', v: 'v vsh', crystal: 'cr', d: 'd di',
  powershell: 'ps1 psm1 psd1', batch: 'bat cmd', sql: 'sql psql plsql mysql pgsql sqlite', graphql: 'graphql gql', solidity: 'sol',
  nasm: 'asm s', nix: 'nix', hcl: 'tf tfvars hcl', puppet: 'pp', latex: 'tex latex sty cls', bibtex: 'bib bst',
  asciidoc: 'adoc asciidoc', vim: 'vim vimrc', makefile: 'mk', cmake: 'cmake', diff: 'diff patch', prisma: 'prisma', protobuf: 'proto',
  thrift: 'thrift', wasm: 'wat wast', glsl: 'glsl vert frag geom comp shader', hlsl: 'hlsl fx', cg: 'cg', apacheconf: 'htaccess',
  nginx: 'nginx',
})

/** The grammar that colours a file. A name without a dot counts as its own extension. */
export function getLanguageForPath(path: string): string | null {
  const lower = path.toLowerCase()
  const name = lower.slice(lower.lastIndexOf('/') + 1)
  // The ending is cut from the whole path, not from the name: "docs.old/README" asks for
  // "old/readme", which is in no list, and gives null. "src/Makefile" is already found by its
  // name.
  return languageOfName.get(name) ?? languageOfExtension.get(lower.slice(lower.lastIndexOf('.') + 1)) ?? null
}
