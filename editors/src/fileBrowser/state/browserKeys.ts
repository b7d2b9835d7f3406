// Every folder and file of the tree has one key: its root's id, a colon, and the path from there. The id is encoded, so
// that no root's keys begin like another's.

export const fileBrowserNodeKey = (rootId: string, relPath: string): string =>
  `${encodeURIComponent(rootId)}:${relPath}`;

/** It ends with the colon, and so needs no slash before what lies in it. */
export const fileBrowserRootKey = (rootId: string): string => fileBrowserNodeKey(rootId, "");

export const isKeyInRoot = (key: string, rootId: string): boolean => key.startsWith(fileBrowserRootKey(rootId));

export const isDescendantKey = (key: string, parentKey: string): boolean =>
  key !== parentKey && key.startsWith(prefixBelow(parentKey));

/** The parent's own child on the way to something that lies below it. */
export function childKeyUnder(descendantKey: string, parentKey: string): string {
  const prefix = prefixBelow(parentKey);
  const [segment] = descendantKey.slice(prefix.length).split("/", 1);
  return prefix + segment;
}

const prefixBelow = (parentKey: string): string => (parentKey.endsWith(":") ? parentKey : `${parentKey}/`);

/** The same record when nothing is left out. */
export function omitKeys<Value>(
  record: Readonly<Record<string, Value>>,
  isOmitted: (key: string) => boolean,
): Readonly<Record<string, Value>> {
  const entries = Object.entries(record);
  const kept = entries.filter(([key]) => !isOmitted(key));
  return kept.length === entries.length ? record : Object.fromEntries(kept);
}
