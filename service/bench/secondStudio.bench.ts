// How long an edit takes from one studio to another, while twenty are connected to the project. The reference is an edit's
// way to the service and back.
import { once } from "node:events";
import { WebSocket } from "ws";
import { newClip, startBenchStudio } from "./benchStudio.ts";

const MAX_MEDIAN_MS = 100;
const STUDIOS = 20;
const EDITS = 200;

const studio = await startBenchStudio();
const project = await studio.createProject();
/**
 * Each socket has had its snapshot by now, so the next message it gets belongs to an edit.
 */
const sockets = await Promise.all(Array.from({ length: STUDIOS }, connect));

const times: { arrived: number; answered: number }[] = [];
for (let each = 0; each < EDITS; each++) {
  // Listening begins before the edit is sent: a message may arrive before the edit's own answer
  // does, and once() would miss it. Each socket notes its own time.
  const arrivals = sockets.map((socket) => once(socket, "message").then(() => performance.now()));
  const begun = performance.now();
  await studio.edit(project, newClip(project));
  const answered = performance.now() - begun;
  // The last studio counts.
  times.push({ arrived: Math.max(...(await Promise.all(arrivals))) - begun, answered });
}
for (const socket of sockets) socket.close();
await studio.end();

/**
 * Sorts the given array in place. Of 200 values it takes index 100, the upper of the two in the
 * middle.
 */
const median = (values: number[]) => values.sort((one, other) => one - other)[Math.floor(values.length / 2)];
const [arrived, answered] = [median(times.map((each) => each.arrived)), median(times.map((each) => each.answered))];
console.log(
  `an edit is at ${STUDIOS} other studios after ${arrived.toFixed(1)} ms (median, at most ${MAX_MEDIAN_MS}), ${(arrived / answered).toFixed(2)} times its own answer's way`,
);
process.exit(arrived > MAX_MEDIAN_MS ? 1 : 0);

async function connect(): Promise<WebSocket> {
  const socket = new WebSocket(`${studio.url.replace("http", "ws")}/agent/realtime?token=${studio.token}`);
  await once(socket, "open");
  // Awaited only after the subscription is sent, but listened for before it, so that a quick
  // answer isn't lost.
  const snapshot = once(socket, "message");
  socket.send(JSON.stringify({ type: "subscribe", projectId: project.id }));
  await snapshot;
  return socket;
}
