import type { AppState } from "#core/hall.ts";

/**
 * Settles true as soon as this device of the user isn't on the account any more, which it has to be at first, and false once
 * `isOver`. Whatever is given to a device has to end then.
 */
export async function leavesBefore(app: AppState, device: string, isOver: () => boolean): Promise<boolean> {
  let wasHere = false;
  const hasLeft = () => {
    const isHere = app.devices.siblingDevices().some(({ device_id }) => device_id === device);
    wasHere ||= isHere;
    return wasHere && !isHere;
  };
  await app.until(() => isOver() || hasLeft());
  return !isOver();
}
