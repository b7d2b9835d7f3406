export { attemptOrTell } from "./attemptOrTell.ts";
export { errorMessageOf, serializeLogValue } from "./logText.ts";
export { isLostRequest, messageOf, saysDiskIsFull, serviceMessageOf, withFullStop, withoutIds } from "./messageOf.ts";
export { pageLogger } from "./pageLogger.ts";
