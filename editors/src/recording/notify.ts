import type { PlatformAdapter } from "@corvane/page/session";

/** Shows the user a notice. */
export type Notify = PlatformAdapter["notify"];
