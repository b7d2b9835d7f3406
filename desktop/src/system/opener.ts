import { spawn } from "node:child_process";

/** A program that is still there after this time has opened: some stay until the user closes them. */
const OPENED_MS = 4000;

/** Opens an address or a file with the program that the user has for it; answers the reason when that failed. */
export function openWithSystem(target: string): Promise<string> {
  const [program, ...args] = {
    darwin: ["open"],
    win32: ["rundll32.exe", "url.dll,FileProtocolHandler"],
  }[process.platform as string] ?? ["xdg-open"];
  return new Promise((resolve) => {
    // What the user has opened lives on when the application ends.
    const child = spawn(program, [...args, target], { detached: true, stdio: ["ignore", "ignore", "pipe"] });
    let complaint = "";
    child.stderr.on("data", (data) => {
      complaint = (complaint + data).slice(-1000);
    });
    const timer = setTimeout(() => {
      child.stderr.destroy();
      child.unref();
      resolve("");
    }, OPENED_MS);
    child.on("error", (error) => resolve(error.message));
    child.on("close", (code) => {
      clearTimeout(timer);
      resolve(code === 0 ? "" : complaint.trim() || `${program} ended with code ${code}`);
    });
  });
}
