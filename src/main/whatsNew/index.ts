export { registerWhatsNewIpc } from "./registerWhatsNewIpc.ts";
