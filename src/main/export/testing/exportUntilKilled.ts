// Exports the stems of the song into the folder that it is given, without end. Says so after each time.
import { writeSync } from "node:fs";
import { join } from "node:path";
import { resolveAudioHostPath } from "../../audioSidecar/audioHostProgram.ts";
import { AudioSidecarService } from "../../audioSidecar/audioSidecarService.ts";
import { getLocalProjectRepository, setUserDataDirectory } from "../../localProject/index.ts";
import { MediaExportCoordinator } from "../mediaExportCoordinator.ts";
import { resolveRavoEncodePath } from "../ravoEncodePath.ts";
import { TrustedExportDestination } from "../trustedExportDestination.ts";
import { exportRequest, song } from "./song.ts";

/**
 * The first two entries of argv are the Node program and this script.
 */
const [userDataPath, folder] = process.argv.slice(2) as [string, string];
/**
 * Four steps up from src/main/export/testing lead to the root of the repository.
 */
const root = join(import.meta.dirname, "..", "..", "..", "..");
const place = { isPackaged: false, appPath: root, resourcesPath: root };
// Has to come before the repository is fetched, so that the folder is already set by then.
setUserDataDirectory(userDataPath);
const repo = getLocalProjectRepository();
await repo.seedProjectStateIfAbsent(song);
const audioHost = new AudioSidecarService({
  resolveBinaryPath: () => resolveAudioHostPath(place),
  userDataPath,
  transportMode: "stdio",
});
/**
 * Takes the place of the dialog. The path is adopted anew for each export, so its kind is checked
 * again every time.
 */
const choose = async () => TrustedExportDestination.adoptUserSelectedPath(folder, "directory");
const coordinator = new MediaExportCoordinator({
  getMainWindow: () => null,
  chooser: { chooseDirectory: choose, chooseFile: choose },
  getSurroundings: () => ({ repo, audioHost, userDataPath, encoderPath: resolveRavoEncodePath(place) }),
});
// The number makes each request distinct: "request-1", then "request-2".
for (let number = 1; ; number += 1) {
  const { status } = await coordinator.runWithChooser(null, exportRequest("export_stems", String(number)));
  // Written synchronously, so a kill during the next round can't swallow the line of a finished
  // one.
  writeSync(1, `${status}\n`);
}
