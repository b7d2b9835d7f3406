// Opens the database that it is given. Kills itself at the statement that is the nth to contain a text, if one is given.
import Database from "better-sqlite3";
import { openStore } from "../../repository/openStore.ts";

const [dbPath, text, times] = process.argv.slice(2) as [string, string?, string?];
const { prepare } = Database.prototype;
let left = Number(times);
Database.prototype.prepare = function (this: Database.Database, sql: string) {
  if (text && sql.includes(text)) left -= 1;
  if (left === 0) process.kill(process.pid, "SIGKILL");
  return prepare.call(this, sql);
} as typeof prepare;
openStore(dbPath);
