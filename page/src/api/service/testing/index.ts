export { type ScriptedModel, type ScriptLine, startScriptedModel } from "./scriptedModel.ts";
export { type ServiceProgram, startServiceProgram, stopServiceProgram } from "./serviceProgram.ts";
export { type Studio, signInStudio } from "./studio.ts";
