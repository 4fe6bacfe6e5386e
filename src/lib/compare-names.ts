/** As people sort the names of files: "part-2" before "part-10". */
export const compareNames = new Intl.Collator('en', { numeric: true }).compare
