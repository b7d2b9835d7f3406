export interface AudioDeviceInfo {
  id: string;
  name: string;
  isDefault: boolean;
  /** Empty when the device doesn't say. */
  supportedSampleRates: number[];
  currentSampleRate: number | null;
}

export interface OpenDeviceOptions {
  sampleRate?: number;
  /** The system's default device when absent. */
  deviceId?: string;
  bufferFrames?: number;
}

export interface OpenedDevice {
  sampleRate: number;
  requestedSampleRate: number | null;
  bufferFrames: number;
  channels: number;
  deviceName: string;
  deviceId: string;
}
