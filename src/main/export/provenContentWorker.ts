import { parentPort, workerData } from "node:worker_threads";
import { readsAs } from "./provenContent.ts";

parentPort!.postMessage(await readsAs(workerData.path, workerData.spans));
