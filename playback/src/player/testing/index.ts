/** For pages that show what an engine reports without one. */
export { session } from "../engineSession.ts";
