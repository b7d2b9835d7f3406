export * from "./FeatureFlagsHost.tsx";
export * from "./featureFlagOverrides.ts";
export * from "./featureFlagsSlice.ts";
