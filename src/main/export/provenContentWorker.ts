/*
 * Checks the spans it is started with and posts one index back, or -1.
 */
import { parentPort, workerData } from "node:worker_threads";
import { findWrongIndex } from "./provenContent.ts";

parentPort!.postMessage(await findWrongIndex(workerData.path, workerData.spans));
