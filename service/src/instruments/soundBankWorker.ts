/*
 * Turns the sound bank at one path into a JSON file at another, in a worker thread.
 */
import { writeFileSync } from "node:fs";
import { workerData } from "node:worker_threads";
import { readSoundBank } from "./readSoundBank.ts";

const { bankPath, outputPath } = workerData as { bankPath: string; outputPath: string };
writeFileSync(outputPath, JSON.stringify(readSoundBank(bankPath)));
