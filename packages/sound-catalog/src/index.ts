export * from "./effects/effectKinds.ts";
export type * from "./params/paramSpec.ts";
export * from "./params/synthParamSpecs.ts";
