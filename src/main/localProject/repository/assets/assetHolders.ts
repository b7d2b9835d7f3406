/** Names assets of a project that are needed outside of the database. */
type AssetHolder = (projectId: string) => readonly string[];

const holders = new Set<AssetHolder>();

/** For whoever keeps sounds that have no place in their project yet: their files aren't deleted as unused. */
export function holdAssets(holder: AssetHolder): void {
  holders.add(holder);
}

export function listHeldAssetIds(projectId: string): string[] {
  return [...holders].flatMap((holder) => holder(projectId));
}
