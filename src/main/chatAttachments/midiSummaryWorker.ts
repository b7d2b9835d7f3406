// A thread of its own for one task: it is started with the task, posts the answer and ends.
import { parentPort, workerData } from "node:worker_threads";
import { runMidiWorkerTask } from "./midiSummary.ts";

parentPort?.postMessage(runMidiWorkerTask(workerData));
