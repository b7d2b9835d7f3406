// The main process as far as the file browser needs it, in a process of its own: the project store, the audio import, the
// browser's channels over real files, and the real audio host. Started with the address of the main process's sources and
// the folder for its data.
const [sources, userData] = process.argv.slice(2);
const [localProject, audioSidecar, audioFiles, fileBrowser] = await Promise.all(
  ["localProject", "audioSidecar", "audioFiles", "fileBrowser"].map((room) => import(`${sources}${room}/index.ts`)),
);

localProject.setUserDataDirectory(userData);
const handlers = new Map();
/** What the user picks in the next dialogs. */
const picked = [];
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
  dialogs: { openFiles: async () => picked.splice(0, 1) },
  requests: { handle: (name, handler) => handlers.set(name, handler) },
  windows: () => [{ page }],
};
const assertTrustedSender = () => {};
audioSidecar.registerAudioSidecarIpc({ desktop, assertTrustedSender });
audioFiles.registerAudioImportIpc({ desktop, assertTrustedSender });
fileBrowser.registerFileBrowserIpc({ desktop, assertTrustedSender });
const serveProject = localProject.serveLocalProject(localProject.getLocalProjectRepository, () => {}, {
  deepChecks: true,
});

process.on("message", async ({ id, channel, args }) => {
  try {
    const handler = handlers.get(channel);
    if (channel === "pick") picked.push(...args);
    else if (!handler && !channel.startsWith("localproject/")) throw new Error(`Nobody serves ${channel}`);
    const reply =
      channel === "pick" ? null : handler ? handler({ sender: page }, ...args) : serveProject(channel, args);
    process.send({ id, reply: await reply });
  } catch (error) {
    process.send({ id, error: String(error) });
  }
});
process.send({ id: 0 });
