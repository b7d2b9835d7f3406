// Saves a bundle into the folder that it is given and imports it, without end. Says so after each time.
import { writeSync } from "node:fs";
import { join } from "node:path";
import { TrustedExportDestination } from "../../export/index.ts";
import { SqliteLocalProjectRepository } from "../../localProject/index.ts";
import { exportProjectBundle, importProjectBundleFile } from "../index.ts";
import { bundleExport, songOf, unchanging, writeSounds } from "./bundles.ts";

/**
 * Both arguments are required, user data folder first; the cast doesn't check them.
 */
const [userDataPath, folder] = process.argv.slice(2) as [string, string];
const repo = new SqliteLocalProjectRepository(join(userDataPath, "ravo-local.db"));
const sounds = writeSounds(userDataPath, {
  "00000000-0000-4000-8000-00000000000a": Buffer.alloc(4_000_000, "kick"),
  "00000000-0000-4000-8000-00000000000b": Buffer.alloc(4_000_000, "snare"),
});
// Left only by an exception or by the end of the process.
for (;;) {
  const destination = TrustedExportDestination.adoptUserSelectedPath(folder, "directory");
  const saved = await exportProjectBundle({ ...bundleExport(songOf(sounds), sounds), destination }, unchanging);
  // Thrown so that a failed save ends the process and isn't reported as done.
  if (saved.status !== "success") throw new Error(JSON.stringify(saved));
  await importProjectBundleFile({ filePath: join(folder, saved.files[0].fileName), userDataPath, repo });
  // Written synchronously, so the line is out before the next round starts and a kill can't lose
  // it in a buffer.
  writeSync(1, "done\n");
}
