import type { Position } from "#records/cards/location.ts";
import { type Locator, PlatformError } from "../platform.ts";

/** `computer` is asked what the browser doesn't know. */
export const pageLocator = (computer: Pick<Locator, "position">): Locator => ({
  async ask() {
    if (!("geolocation" in navigator)) return "off";
    const permission = await navigator.permissions.query({ name: "geolocation" });
    if (permission.state !== "prompt") return permission.state;
    // A browser asks the user only when a position is wanted. Their answer is enough here: the position may never come.
    return new Promise((answer) => {
      permission.onchange = () => answer(permission.state === "granted" ? "granted" : "denied");
      navigator.geolocation.getCurrentPosition(
        () => answer("granted"),
        ({ code, PERMISSION_DENIED }) => answer(code === PERMISSION_DENIED ? "denied" : "granted"),
        // The time counts from the user's answer. With 0, some browsers give up without asking.
        { timeout: 1000 },
      );
    });
  },
  async position() {
    // A page that nobody sees waits for its position until somebody does.
    if (document.hidden) {
      const { state } = await navigator.permissions.query({ name: "geolocation" });
      if (state !== "granted") throw new PlatformError("refused", "no position");
      return computer.position();
    }
    const found = await new Promise<Position | undefined>((resolve, reject) =>
      navigator.geolocation.getCurrentPosition(
        ({ coords }) => resolve({ lat: coords.latitude, lon: coords.longitude }),
        ({ code, PERMISSION_DENIED }) =>
          code === PERMISSION_DENIED
            ? reject(new PlatformError("refused", "no position"))
            : resolve(undefined),
        { enableHighAccuracy: true },
      ),
    );
    return found ?? computer.position();
  },
});
