// Without the worker's own script: it begins its task as soon as it is loaded.
export { registerChatAttachmentIpc } from "./registerChatAttachmentIpc.ts";
