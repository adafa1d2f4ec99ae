/*
 * Lists the browser's video inputs with the side each faces, and imports the code that opens a
 * camera only when open is called. A device that reports no known facing mode, or a browser
 * without getCapabilities, gives "external".
 */
import type { CameraFacts, Cameras } from "../../platform.ts";

const directions = new Map<string | undefined, CameraFacts["direction"]>([
  ["user", "front"],
  ["environment", "back"],
]);

export const pageCameras: Cameras = {
  async list() {
    const devices = (await navigator.mediaDevices.enumerateDevices()) as InputDeviceInfo[];
    return devices
      .filter(({ kind }) => kind === "videoinput")
      .map((device) => ({
        id: device.deviceId,
        direction: directions.get(device.getCapabilities?.().facingMode?.[0]) ?? "external",
      }));
  },
  open: async (...how) => (await import("./open-camera.ts")).openCamera(...how),
};
