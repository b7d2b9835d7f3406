export { installApplicationMenu } from "./applicationMenu.ts";
export { sendMenuCommand, targetMenuWindow } from "./menuWindow.ts";
export { registerAppMenuIpc } from "./registerAppMenuIpc.ts";
