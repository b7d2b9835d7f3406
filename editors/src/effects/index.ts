export * from "./formatRackValue.ts";
export * from "./rackChoices.ts";
export * from "./rackControl.ts";
export * from "./rackNumericSpecs.ts";
