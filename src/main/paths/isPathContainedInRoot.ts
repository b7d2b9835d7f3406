import { isAbsolute, relative, resolve, sep } from "node:path";

/** Also true for the root itself. Links aren't followed: whoever has to know where they lead gives real paths. */
export function isPathContainedInRoot(root: string, candidate: string): boolean {
  const way = relative(resolve(root), resolve(candidate));
  // A name may begin with two dots. Another drive can't be reached by a relative way.
  return way !== ".." && !way.startsWith(`..${sep}`) && !isAbsolute(way);
}
