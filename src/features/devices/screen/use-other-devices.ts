import type { OwnDevice } from "#net/api/device-calls.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";

/** Those that the user can move or copy their chats to. Nothing until the relay has told of any in this run. */
export function useOtherDevices(): readonly OwnDevice[] | undefined {
  const { devices } = useAppState();
  const areKnown = useApp(
    ({ devices: { deviceApproval, ownDevices } }) => ownDevices && deviceApproval !== undefined,
  );
  return areKnown ? devices.siblingDevices() : undefined;
}
