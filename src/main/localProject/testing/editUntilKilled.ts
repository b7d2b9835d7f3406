// Edits the project in the database that it is given, without end, from the edit of the given number on. Says each edit's
// number once it has its answer.
import { writeSync } from "node:fs";
import { openStore } from "../repository/openStore.ts";
import { applyEditNumber } from "./editStream.ts";

const [dbPath, first] = process.argv.slice(2) as [string, string];
const store = openStore(dbPath);
for (let number = Number(first); ; number += 1) {
  applyEditNumber(store, number);
  writeSync(1, `${number}\n`);
}
