export { FAILURE_TITLE, startupFailureMessage } from "./failureMessages.ts";
export { onStartupFailure } from "./onStartupFailure.ts";
