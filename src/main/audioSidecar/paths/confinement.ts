import { existsSync, lstatSync, realpathSync } from "node:fs";
import { dirname, isAbsolute, join, relative, resolve, sep } from "node:path";
import { isPathContainedInRoot } from "../../paths/isPathContainedInRoot.ts";

/** What a kind of path is called when it is refused, and with which error. */
export interface PathPolicy {
  subject: string;
  PathError: new (message: string) => Error;
}

/** The real path of a file that lies below one of the roots, which is the path to use from then on. */
export function confinePath(path: string, roots: readonly string[], policy: PathPolicy): string {
  assertPlainAbsolutePath(path, policy);
  const place = rebaseOnCanonicalRoot(path, roots);
  if (place) return resolveCanonicalPathWithinRoot(place.root, place.path, policy);
  throw new policy.PathError(`${policy.subject} is outside approved cache roots: ${path}`);
}

/** Under the root's real path, for the studio's data may be reached through a link. */
function rebaseOnCanonicalRoot(path: string, roots: readonly string[]): { root: string; path: string } | null {
  const resolved = resolve(path);
  for (const each of roots) {
    const root = canonicalizeAllowedRoot(each);
    if (isPathContainedInRoot(each, resolved)) return { root, path: join(root, relative(resolve(each), resolved)) };
    const canonical = realPathOf(resolved);
    if (isPathContainedInRoot(root, canonical)) return { root, path: canonical };
  }
  return null;
}

/** A root that isn't there yet is made in its parent's real folder. */
export function canonicalizeAllowedRoot(root: string): string {
  const resolved = resolve(root);
  if (existsSync(resolved)) return realpathSync(resolved);
  return join(realPathOf(dirname(resolved)), relative(dirname(resolved), resolved));
}

export function assertPlainAbsolutePath(path: string, { subject, PathError }: PathPolicy): void {
  if (!isAbsolute(path)) throw new PathError(`${subject} must be absolute`);
  if (path.includes("\0")) throw new PathError(`${subject} contains invalid characters`);
}

/** The real path of a file below the root, which needn't be there yet. No link may stand on the way to it. */
export function resolveCanonicalPathWithinRoot(root: string, path: string, policy: PathPolicy): string {
  assertNoSymlinkSegmentsWithinRoot(root, path, policy);
  const resolved = resolve(path);
  let existing = resolved;
  while (!existsSync(existing)) {
    const parent = dirname(existing);
    if (parent === existing || !isPathContainedInRoot(root, parent)) return resolved;
    existing = parent;
  }
  const canonical = join(realpathSync(existing), relative(existing, resolved));
  if (isPathContainedInRoot(root, canonical)) return canonical;
  throw new policy.PathError(`${policy.subject} resolves outside approved cache roots: ${path}`);
}

/** The root itself may lie behind links: where the user keeps the studio's data is their own affair. */
export function assertNoSymlinkSegmentsWithinRoot(root: string, path: string, policy: PathPolicy): void {
  if (!isPathContainedInRoot(root, path)) return;
  let segment = resolve(root);
  for (const name of relative(segment, resolve(path)).split(sep)) {
    segment = join(segment, name);
    const status = lstatSync(segment, { throwIfNoEntry: false });
    if (!status) return;
    if (status.isSymbolicLink()) {
      throw new policy.PathError(`${policy.subject} contains a symlink under approved cache roots: ${segment}`);
    }
  }
}

function realPathOf(path: string): string {
  return existsSync(path) ? realpathSync(path) : path;
}
