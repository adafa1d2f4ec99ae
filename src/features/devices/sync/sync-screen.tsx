/*
 * Lets the user start a sync between two devices and follow it. There are three ways in: picking a
 * linked device, showing a code on the same network, or scanning one. Each calls a start method on
 * linking.sync, and the progress is read back from the shared app state, not from what the call
 * returns.
 */
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { VelmuraButton } from "#ui/elements/buttons/buttons.tsx";
import { CardNote, GlassCard } from "#ui/elements/cards.tsx";
import { verbatim } from "#ui/language/lang.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { scanCode } from "#ui/scan/scan-code.ts";
import { SettingsFrame } from "#ui/settings/frame/settings-screen.tsx";
import { IconOrb } from "#ui/settings/icon-orb.tsx";
import { PanelRow } from "#ui/settings/panel-row.tsx";
import { ListPanel } from "#ui/settings/panels.tsx";
import { SettingsLabel } from "#ui/settings/settings-rows.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { deviceIcon } from "../device-icon.ts";
import { devicesUnknown } from "../screen/device-texts.ts";
import { openDevices } from "../screen/open-devices.ts";
import { useOtherDevices } from "../screen/use-other-devices.ts";
import { otherDevice } from "./device-label.ts";
import styles from "./sync.module.css";
import { SyncProgress } from "./sync-progress.tsx";

export function DeviceSyncScreen() {
  // The choice between Choose and SyncProgress hangs on this value alone, so a result stays on
  // screen until the state is emptied.
  const state = useApp(({ linking }) => linking.sync.deviceSync);
  return (
    <SettingsFrame title="Sync my devices">
      <GlassCard inset={18} radius={12}>
        <div className={styles.intro}>
          <IconOrb name="sync" size={42} />
          <Text as="h2">Each device gets what it is missing</Text>
        </div>
        <Text as="p" className={styles.muted}>
          Your two devices compare what they hold and send each other only what the other lacks: chats, their
          photos and files, and call recordings. A message you deleted on one device is not brought back to
          it. Everything travels device to device, sealed with your recovery phrase.
        </Text>
      </GlassCard>
      {state ? <SyncProgress state={state} /> : <Choose />}
    </SettingsFrame>
  );
}

/**
 * The rows for a code stay below the device list whatever that list holds, since a sync by code
 * does not start from a linked device.
 */
function Choose() {
  const here = usePlace();
  const { linking } = useAppState();
  const { devices } = here.app;
  // Falsy means that the devices are not known, which has to stay apart from an empty list: only
  // the latter may say that no device is linked.
  const siblings = useOtherDevices();
  const show = useAction(() => linking.sync.startLanSyncListen());
  // The action covers just the scan. The sync is not awaited, so the action ends as soon as a code
  // is read.
  const scan = useAction(async () => {
    const code = await scanCode(here);
    // A scan that gave nothing, or only blanks, starts no sync. Any other code is passed on
    // untrimmed.
    if (code?.trim()) void linking.sync.startLanSyncScan(code);
  });
  return (
    <>
      <SettingsLabel as="h2" text="With a linked device" />
      {!siblings ? (
        <CardNote text={devicesUnknown} />
      ) : siblings.length > 0 ? (
        <ListPanel>
          {siblings.map(({ device_id: id, label }) => {
            // A device with no listed name has the title "Device", and its sync runs under
            // otherDevice, which the progress line can translate. A real name is shown as it is.
            const name = devices.listedName(id);
            return (
              <PanelRow
                key={id}
                icon={deviceIcon(label)}
                title={name ? verbatim(name) : "Device"}
                subtitle="Sync now"
                onTap={() => void linking.sync.startLinkedSync(id, name ?? otherDevice)}
                testId={`sync-with-${id}`}
              />
            );
          })}
        </ListPanel>
      ) : (
        <GlassCard inset={18} radius={12}>
          <div className={styles.none}>
            <Text as="h3">No other device is linked yet</Text>
            <Text as="p" className={styles.muted}>
              Link your other device to this identity first, or use a sync code below on the same Wi-Fi.
            </Text>
            <VelmuraButton kind="secondary" label="Linked devices" onPressed={() => void openDevices(here)} />
          </div>
        </GlassCard>
      )}
      <SettingsLabel as="h2" text="On the same Wi-Fi, with no server" />
      <ListPanel>
        <PanelRow
          icon="qrCode"
          title="Show a sync code"
          subtitle="Your other device scans it"
          onTap={show.run}
          testId="sync-show-code"
        />
        <PanelRow
          icon="qrCodeScanner"
          title="Scan a sync code"
          subtitle="The code your other device is showing"
          onTap={scan.run}
          testId="sync-scan-code"
        />
      </ListPanel>
      <Text as="p" className={styles.muted}>
        Keep Velmura open on both devices until it finishes. Notebooks, saved notes and view-once messages
        stay on the device they are on.
      </Text>
    </>
  );
}
