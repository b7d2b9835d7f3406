export * from "./automationBinding/applyTrackEffectsEdit.ts";
export * from "./automationBinding/useRackAutomationBinding.ts";
export * from "./displays/index.ts";
export * from "./formatRackValue.ts";
export * from "./rackChoices.ts";
export * from "./rackControl.ts";
export * from "./rackNumericSpecs.ts";
export * from "./readings/engineReadings.ts";
