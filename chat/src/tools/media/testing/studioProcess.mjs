// The main process as far as the agent's media requests need it, in a process of its own: the project store, the audio
// import and the export, over real files. Started with the address of the main process's sources, a folder for its data,
// and one that stands for whatever the user chooses.
import { join } from "node:path";

const [sources, userData, chosenFolder] = process.argv.slice(2);
const [localProject, audioSidecar, audioFiles, mediaExport] = await Promise.all(
  ["localProject", "audioSidecar", "audioFiles", "export"].map((room) => import(`${sources}${room}/index.ts`)),
);

localProject.setUserDataDirectory(userData);
const app = { isPackaged: false, path: () => process.cwd() };
audioSidecar.setAudioSidecarSurroundings({ app, onEvent: () => {} });

const handlers = new Map();
const page = { once: () => {}, on: () => {}, off: () => {}, isDestroyed: () => false, send: () => {} };
const desktop = {
  app,
  dialogs: {
    openFiles: async ({ kind }) => [kind === "folder" ? chosenFolder : join(chosenFolder, "tone.wav")],
    saveFile: async () => join(chosenFolder, "Mix.wav"),
  },
  requests: { handle: (name, handler) => handlers.set(name, handler) },
};
const options = { desktop, getMainWindow: () => null, assertTrustedSender: () => {} };
audioFiles.registerAudioImportIpc(options);
mediaExport.registerMediaExportIpc(options);
const serveProject = localProject.serveLocalProject(localProject.getLocalProjectRepository, () => {}, {
  deepChecks: true,
});

process.on("message", async ({ id, channel, args }) => {
  try {
    const handler = handlers.get(channel);
    process.send({ id, reply: await (handler ? handler({ sender: page }, ...args) : serveProject(channel, args)) });
  } catch (error) {
    process.send({ id, error: String(error) });
  }
});
process.send({ id: 0 });
