export { registerCursorIpc } from "./registerCursorIpc.ts";
export { registerThirdPartyNoticesIpc } from "./thirdPartyNotices.ts";
