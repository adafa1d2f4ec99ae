import type { OwnDevice } from "#net/api/device-calls.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";

/** The devices to which the user can move or copy their chats. Nothing until the relay has told of any in this run. */
export function useOtherDevices(): readonly OwnDevice[] | undefined {
  const { devices } = useAppState();
  const areKnown = useApp(
    ({ devices: { deviceApproval, ownDevices } }) => ownDevices && deviceApproval !== undefined,
  );
  return areKnown ? devices.siblingDevices() : undefined;
}
