export { FeatureFlagsHost } from "./FeatureFlagsHost.tsx";
export { featureFlagsSlice, featureFlagsState, isFeatureFlagEnabled } from "./featureFlagsSlice.ts";
