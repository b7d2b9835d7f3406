import { z } from "zod";
import { channel, edgeEvent } from "./edge.ts";

// The application's menu stands outside the page, but its commands are the page's: the page says which of them can be
// used now, and runs the one that is chosen.

const nativeEditSchema = z.enum(["undo", "redo", "cut", "copy", "paste", "selectAll"]);
export type NativeEditAction = z.infer<typeof nativeEditSchema>;

/** By the id of the command. */
export const menuStateSchema = z.record(
  z.string(),
  z.strictObject({
    enabled: z.boolean().optional(),
    checked: z.boolean().optional(),
    visible: z.boolean().optional(),
  }),
);
export type ApplicationMenuState = z.infer<typeof menuStateSchema>;

const menuCommandSchema = z.object({ id: z.string(), viaAccelerator: z.boolean() });
export type MenuCommand = z.infer<typeof menuCommandSchema>;

export const appMenuEdge = {
  /** What a text field does by itself, such as pasting, which a page may not do of its own accord. */
  nativeEdit: channel<[action: NativeEditAction], void>({
    name: "appmenu/native-edit",
    args: z.tuple([nativeEditSchema]),
  }),
  publishState: channel<[state: ApplicationMenuState], void>({
    name: "appmenu/state",
    args: z.tuple([menuStateSchema]),
  }),
};

export const appMenuEvents = {
  command: edgeEvent<MenuCommand>({ name: "appmenu/command", payload: menuCommandSchema }),
};
