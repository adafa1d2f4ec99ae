import { PlatformError } from "#platform/platform.ts";

/** The user didn't allow the microphone or the camera. */
export function cameraRefusal(error: unknown): boolean {
  return error instanceof PlatformError && error.code === "refused";
}
