// The main process as far as imports, exports and instruments need it, in a process of its own: the project store, the
// user's presets and preferences, the audio host, and the channels that read and write real files. Started with the address
// of the main process's sources and two folders: the one for its data, and one from which the user picks.
import { writeFileSync } from "node:fs";
import { basename, join } from "node:path";

const [sources, userData, browsedFolder] = process.argv.slice(2);
const [
  { getLocalProjectRepository, serveLocalProject, setUserDataDirectory },
  audioSidecar,
  audioFiles,
  fileBrowser,
  userPresets,
  mediaExport,
  midiDrag,
  userPreferences,
] = await Promise.all(
  [
    ...["localProject", "audioSidecar", "audioFiles", "fileBrowser", "userPresets"],
    ...["export", "midiDrag", "userPreferences"],
  ].map((room) => import(`${sources}${room}/index.ts`)),
);

setUserDataDirectory(userData);

const handlers = new Map();
let picked = [];
/** The user closes the next dialog. */
let isDismissed = false;
const page = {
  id: 1,
  once: () => {},
  on: () => {},
  off: () => {},
  isDestroyed: () => false,
  send: (event, payload) => process.send({ event, payload }),
};
const desktop = {
  app: { isPackaged: false, path: (name) => (name === "userData" ? userData : process.cwd()) },
  dialogs: {
    async openFiles({ kind }) {
      if (takeDismissal()) return [];
      return kind === "folder" && picked.length === 0 ? [browsedFolder] : picked.splice(0);
    },
    saveFile: async ({ startPath }) => (takeDismissal() ? null : join(browsedFolder, basename(startPath))),
  },
  system: {
    async openFile(path) {
      writeFileSync(join(path, "opened"), "");
      return "";
    },
  },
  requests: { handle: (name, handler) => handlers.set(name, handler), handleSync: () => {} },
  windows: () => [{ page }],
};
const assertTrustedSender = () => {};
const getMainWindow = () => null;
function takeDismissal() {
  const wasDismissed = isDismissed;
  isDismissed = false;
  return wasDismissed;
}
audioSidecar.registerAudioSidecarIpc({ desktop, assertTrustedSender });
mediaExport.registerMediaExportIpc({ desktop, getMainWindow, assertTrustedSender });
midiDrag.registerMidiFileIpc({ desktop, getMainWindow, assertTrustedSender, dragFolder: {} });
userPreferences.registerUserPreferencesIpc({ requests: desktop.requests, assertTrustedSender });
audioFiles.registerAudioImportIpc({ desktop, assertTrustedSender });
fileBrowser.registerFileBrowserIpc({ desktop, assertTrustedSender });
userPresets.registerUserPresetIpc({ desktop, getMainWindow, assertTrustedSender });
const serveProject = serveLocalProject(getLocalProjectRepository, () => {}, { deepChecks: true });

process.on("message", async ({ id, channel, args }) => {
  try {
    if (channel === "pick") picked = args.map((name) => join(browsedFolder, name));
    if (channel === "dismiss") isDismissed = true;
    const handler = handlers.get(channel);
    const isProject = channel.startsWith("localproject/");
    const reply = handler ? handler({ sender: page }, ...args) : isProject && serveProject(channel, args);
    process.send({ id, reply: await reply });
  } catch (error) {
    process.send({ id, error: String(error) });
  }
});
process.send({ id: 0 });
