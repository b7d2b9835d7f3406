// A page that only has instruments, for tests in the real browser.
import * as room from "../../index.ts";

declare global {
  var library: typeof room;
}

globalThis.library = room;
