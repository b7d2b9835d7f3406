// Makes one sound file and says so, or why not, in the last line that it prints.
import { EncodeError } from "./encodeError.ts";
import { encodeFile } from "./encodeFile.ts";
import { parseEncodeRequest } from "./encodeRequest.ts";

try {
  const file = await encodeFile(parseEncodeRequest(process.argv.slice(2)));
  answer({ ok: true, ...file });
} catch (error) {
  const code = error instanceof EncodeError ? error.code : "encode_failed";
  answer({ ok: false, code, message: (error as Error).message });
  process.exitCode = 1;
}

function answer(result: object) {
  process.stdout.write(`${JSON.stringify(result)}\n`);
}
