// Gives the arguments on standard input to the instance that listens on the given socket, and prints its answer. Code 3
// says that nobody listens, or no longer; a living instance that doesn't answer must not be taken for a dead one.
import { connect } from "node:net";

const socket = connect(process.argv[2]);
let answer = "";
socket.setTimeout(Number(process.argv[3]), () => process.exit(1));
/** @param {NodeJS.ErrnoException} error */
const fail = ({ code = "" }) => process.exit(["ECONNREFUSED", "ENOENT", "ECONNRESET", "EPIPE"].includes(code) ? 3 : 1);
socket.on("error", fail);
socket.on("data", (data) => (answer += data));
socket.on("end", () => {
  if (!answer) process.exit(3);
  process.stdout.write(answer, () => process.exit(0));
});
// The message ends with its line: a pipe of Windows can't say "that was all" and still hear the answer.
process.stdin.pipe(socket, { end: false });
