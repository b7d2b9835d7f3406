// The main process as far as imports and instruments need it, in a process of its own: the project store, the user's
// presets, the audio import and the file browser's channels over real files. Started with the address of the main process's sources and two folders: the
// one for its data, and one that the user has added to the file browser.
import { join } from "node:path";

const [sources, userData, browsedFolder] = process.argv.slice(2);
const [
  { getLocalProjectRepository, serveLocalProject, setUserDataDirectory },
  audioSidecar,
  audioFiles,
  fileBrowser,
  userPresets,
] = await Promise.all(
  ["localProject", "audioSidecar", "audioFiles", "fileBrowser", "userPresets"].map(
    (room) => import(`${sources}${room}/index.ts`),
  ),
);

setUserDataDirectory(userData);
audioSidecar.setAudioSidecarSurroundings({ app: { isPackaged: false, path: () => process.cwd() }, onEvent: () => {} });

const handlers = new Map();
let picked = [];
const page = { once: () => {}, on: () => {}, off: () => {}, isDestroyed: () => false, send: () => {} };
const desktop = {
  app: { path: () => userData },
  dialogs: { openFiles: async ({ kind }) => (kind === "folder" ? [browsedFolder] : picked.splice(0)) },
  requests: { handle: (name, handler) => handlers.set(name, handler) },
  windows: () => [{ page }],
};
const assertTrustedSender = () => {};
audioFiles.registerAudioImportIpc({ desktop, assertTrustedSender });
fileBrowser.registerFileBrowserIpc({ desktop, assertTrustedSender });
userPresets.registerUserPresetIpc({ desktop, getMainWindow: () => null, assertTrustedSender });
const serveProject = serveLocalProject(getLocalProjectRepository, () => {}, { deepChecks: true });

process.on("message", async ({ id, channel, args }) => {
  try {
    if (channel === "pick") picked = args.map((name) => join(browsedFolder, name));
    const handler = handlers.get(channel);
    const reply = handler ? handler({ sender: page }, ...args) : channel !== "pick" && serveProject(channel, args);
    process.send({ id, reply: await reply });
  } catch (error) {
    process.send({ id, error: String(error) });
  }
});
process.send({ id: 0 });
