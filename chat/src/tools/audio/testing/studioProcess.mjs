// The main process as far as the agent's tools for sound need it, in a process of its own: the project store, the audio
// host, the chat's attachments and the generator, whose hosted service answers every request with the same tone. Started
// with the address of the main process's sources and a folder for its data, in which "tone.wav" lies.
import { createHash } from "node:crypto";
import { EventEmitter, once } from "node:events";
import { readFileSync } from "node:fs";
import { createServer } from "node:http";
import { join } from "node:path";

const [sources, userData] = process.argv.slice(2);
const load = (room) => import(`${sources}${room}/index.ts`);
const [localProject, audioSidecar, audioFiles, attachments, generated, assets] = await Promise.all(
  ["localProject", "audioSidecar", "audioFiles", "chatAttachments", "generatedAudio", "assets"].map(load),
);
localProject.setUserDataDirectory(userData);

const tone = readFileSync(join(userData, "tone.wav"));
const service = createServer(async (request, response) => {
  const { kind = "one_shot" } = JSON.parse(Buffer.concat(await request.toArray()).toString() || "{}");
  const sound = {
    version: 1,
    kind,
    encodedMediaType: "audio/wav",
    byteLength: tone.length,
    provider: "p",
    model: "m",
    capability: `sound_generation.${kind === "one_shot" ? "one_shot" : "audio_track"}`,
    sha256: createHash("sha256").update(tone).digest("hex"),
    encodedAudioBase64: tone.toString("base64"),
  };
  response.end(JSON.stringify(sound));
}).listen(0, "127.0.0.1");
await once(service, "listening");
assets.getAssetApiClient().configure({ apiBaseUrl: `http://127.0.0.1:${service.address().port}`, authToken: "token" });

const handlers = new Map();
const page = Object.assign(new EventEmitter(), { id: 1, address: () => "corvaneapp://app/", isDestroyed: () => false });
page.send = () => {};
const desktop = {
  app: { isPackaged: false, path: () => process.cwd() },
  requests: { handle: (name, handler) => handlers.set(name, handler) },
};
const options = { desktop, assertTrustedSender: () => {}, getTransferWorker: () => null };
const { readAudioAnalysisCache: read, writeAudioAnalysisCache: write } = audioFiles;
audioSidecar.registerAudioSidecarIpc({ ...options, analysisCache: { read, write } });
attachments.registerChatAttachmentIpc(options);
generated.registerGeneratedAudioIpc(options);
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
