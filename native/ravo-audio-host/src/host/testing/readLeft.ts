import { openSoundFile } from "../../files/soundFile.ts";
import { joined } from "../../files/soundSource.ts";

/** The whole left channel of a sound file. */
export async function readLeft(path: string): Promise<Float32Array> {
  const blocks: Float32Array[] = [];
  for await (const [left] of (await openSoundFile(path)).blocks()) blocks.push(left);
  return joined(blocks);
}
