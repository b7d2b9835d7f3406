import { randomUUID } from "node:crypto";
import { rename, rm, writeFile } from "node:fs/promises";

/** A file is written under such a name first, so that whoever looks for it finds a whole one or none. */
export function unfinishedPath(path: string): string {
  return `${path}.${randomUUID()}.partial`;
}

export async function putFile(path: string, content: string): Promise<void> {
  const unfinished = unfinishedPath(path);
  try {
    await writeFile(unfinished, content, { flag: "wx" });
    await rename(unfinished, path);
  } catch (error) {
    await rm(unfinished, { force: true });
    throw error;
  }
}
