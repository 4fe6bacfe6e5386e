/** A short name beside a sign. It is cut where it has too little room, and goes where not even half of it would show. */
export function NameIfRoom({ children }: { children: string }) {
  return (
    // What finds no room in the first line lies in a second one, out of sight.
    <span className="flex h-[1lh] min-w-0 flex-wrap overflow-clip before:h-full">
      <span className="min-w-0 truncate" style={{ flex: `1 1 ${Math.ceil(children.length / 2)}ch` }}>
        {children}
      </span>
    </span>
  )
}
