/*
 * Copies each entry posted to this thread and posts back the outcome.
 */
import { parentPort, workerData } from "node:worker_threads";
import { createEntryCopier, type EntryCopy } from "./copyEntry.ts";

const copy = createEntryCopier(workerData);
parentPort!.on("message", (entry: EntryCopy) => parentPort!.postMessage(copy(entry)));
