// Import this file before all others: it ends the program with a clear word where Node.js is too old for the rest.
const needed = [20, 19]
const present = process.versions.node.split('.').map(Number)

if (present[0] < needed[0] || (present[0] === needed[0] && present[1] < needed[1])) {
  console.error(`Morvalen needs Node.js ${needed.join('.')} or later. This is ${process.versions.node}.`)
  process.exit(1)
}
