import { createHash } from "node:crypto";
import { createReadStream, mkdirSync } from "node:fs";
import { open, rm, stat } from "node:fs/promises";
import { join } from "node:path";
import { hashOf } from "../accounts/secrets.ts";
import type { AssetRow } from "./assetRows.ts";

export const objectKeyOf = ({ project_id, asset_id, content_hash }: AssetRow): string =>
  `projects/${project_id}/assets/${asset_id}/${content_hash}`;

/** Where the sounds lie. A file grows under its last name: its row says whether it is whole. */
export interface StoredFiles {
  pathOf(asset: AssetRow): string;
  sizeOf(asset: AssetRow): Promise<number>;
  /** Whether the file is what was announced. Afterwards it outlasts a power cut. */
  verify(asset: AssetRow): Promise<boolean>;
  remove(asset: AssetRow): Promise<void>;
}

export function openStoredFiles(dataFolder: string): StoredFiles {
  const folder = join(dataFolder, "files");
  mkdirSync(folder, { recursive: true });
  // Ids come from outside and are no names for files.
  const pathOf = (asset: AssetRow) => join(folder, hashOf(objectKeyOf(asset)));
  const sizeOf = async (asset: AssetRow) => {
    try {
      return (await stat(pathOf(asset))).size;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === "ENOENT") return 0;
      throw error;
    }
  };
  return {
    pathOf,
    sizeOf,
    async verify(asset) {
      if ((await sizeOf(asset)) !== asset.byte_length) return false;
      const hash = createHash("sha256");
      for await (const chunk of createReadStream(pathOf(asset))) hash.update(chunk);
      if (hash.digest("hex") !== asset.content_hash) return false;
      const file = await open(pathOf(asset), "r+");
      try {
        await file.sync();
      } finally {
        await file.close();
      }
      return true;
    },
    remove: (asset) => rm(pathOf(asset), { force: true }),
  };
}
