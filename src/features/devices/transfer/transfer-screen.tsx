/*
 * Shows one direction of moving a user's chats between two of their devices. The `send` flag picks
 * the direction, the wording and the method that starts the move. Until a move in that direction
 * exists, `Pick` lists the other devices; tapping one starts the shared transfer engine. The
 * engine's change of state then swaps `Pick` for `Progress`, with no navigation of its own.
 * `Progress` stays through success and failure until the user presses Done, which clears the
 * engine and closes the screen with the number of imported messages.
 */
import type { PageProps } from "#core/pages.ts";
import { useApp, useAppData, useAppState } from "#ui/app-scope.tsx";
import { BrandProgressBar } from "#ui/brand/brand-progress-bar.tsx";
import { VelmuraButton } from "#ui/elements/buttons/buttons.tsx";
import { CardNote, GlassCard } from "#ui/elements/cards.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { verbatim } from "#ui/language/lang.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { SettingsFrame } from "#ui/settings/frame/settings-screen.tsx";
import { IconOrb } from "#ui/settings/icon-orb.tsx";
import { PanelRow } from "#ui/settings/panel-row.tsx";
import { ListPanel } from "#ui/settings/panels.tsx";
import { SettingsLabel } from "#ui/settings/settings-rows.tsx";
import { Text, worded } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { deviceIcon } from "../device-icon.ts";
import { WordsButton } from "../move/words-button.tsx";
import { devicesUnknown } from "../screen/device-texts.ts";
import { openDevices } from "../screen/open-devices.ts";
import { useOtherDevices } from "../screen/use-other-devices.ts";
import styles from "./transfer.module.css";
import { transferLine } from "./transfer-texts.ts";

/**
 * The number that `close` takes is the count of imported messages, or undefined when the engine
 * has none.
 */
interface TransferScreenProps extends PageProps<number> {
  /** This device gives everything away; otherwise it gets it. */
  send: boolean;
}

export function TransferScreen({ send, close }: TransferScreenProps) {
  // A finished or failed move still counts here, because its phase isn't "idle"; that keeps the
  // result on screen until it is cleared. The direction has to match as well: while this device is
  // sending, the screen for getting chats shows the device list and not the progress of the other
  // move.
  const runs = useApp(({ linking: { transfer } }) => {
    const { engine } = transfer;
    return engine !== undefined && engine.phase !== "idle" && engine.isSender === send;
  });
  return (
    <SettingsFrame title={send ? "Send my chats to my new device" : "Get my chats from my old device"}>
      <GlassCard inset="16px 18px" radius={16}>
        <div className={styles.about}>
          <IconOrb name={send ? "smartphone" : "download"} size={40} />
          <Text as="h2">Device to device, sealed</Text>
          <Text as="p">
            {send
              ? "Your chats and media travel from this device to your new one, sealed with your recovery phrase. Nothing is kept on the relay. Keep Velmura open on both devices until it finishes."
              : "Your chats and media travel from your old device to this one, sealed with your recovery phrase. Nothing is kept on the relay. Keep Velmura open on both devices until it finishes."}
          </Text>
        </div>
      </GlassCard>
      {runs ? <Progress close={close} /> : <Pick send={send} />}
    </SettingsFrame>
  );
}

/**
 * Offers the devices to move with. It keeps no state about the choice: the started engine is what
 * makes the parent replace this list.
 */
function Pick({ send }: { send: boolean }) {
  const here = usePlace();
  const { linking } = useAppState();
  const devices = useOtherDevices();
  // Both methods return without beginning anything while another move runs, so a tap can't replace
  // one that is under way. A failure to prepare the archive arrives as the engine's "failed"
  // phase, which `Progress` shows.
  const start = useAction((device: string) =>
    send ? linking.transfer.startHistorySend(device) : linking.transfer.startHistoryReceive(device),
  );
  // A missing list means that the devices aren't known, which differs from knowing that there are
  // none. An empty array is truthy, so it passes this check and gets the linking instructions
  // below.
  if (!devices) return <CardNote text={devicesUnknown} />;
  if (devices.length === 0) {
    return (
      <GlassCard inset="16px 18px" radius={16}>
        <div className={styles.about}>
          <Text as="h2">First, link the other device</Text>
          <Text as="p">
            {send
              ? "On your new device open Velmura and choose “Link to my other device”, then scan its code from Settings → Account → Linked devices here. Come back to this screen once it shows up as a linked device."
              : "This device must be linked to your identity first: open Velmura here, choose “Link to my other device”, and scan the code with your old device. Then come back to this screen."}
          </Text>
          <VelmuraButton label="Linked devices" kind="secondary" onPressed={() => openDevices(here)} />
        </div>
      </GlassCard>
    );
  }
  return (
    <>
      <SettingsLabel as="h2" text={send ? "Send to" : "Get from"} />
      <ListPanel>
        {devices.map(({ device_id: id, label }) => {
          // The title goes by the listed name, while the icon goes by the device's label. Devices
          // without a listed name all read "Device".
          const name = here.app.devices.listedName(id);
          return (
            <PanelRow
              key={id}
              icon={deviceIcon(label)}
              title={name ? verbatim(name) : "Device"}
              subtitle={
                send ? "Send everything on this device there" : "Ask that device to send everything here"
              }
              onTap={() => start.run(id)}
            />
          );
        })}
      </ListPanel>
      <Text as="p" className={styles.note}>
        The other device shows an Accept / Reject card. Both devices need Velmura open and on screen for the
        whole move. Same Wi-Fi is fastest; anywhere else works too.
      </Text>
    </>
  );
}

function Progress({ close }: PageProps<number>) {
  const { linking } = useAppState();
  // The engine can be undefined, as it is right after `clearResult`, so each field has an answer
  // for that case. Missing words are reported once the phase is "done", not earlier. The bar gets
  // a real value during "transferring" alone; the steps before and after it have none.
  const { isSender, lacksWords, line, phase, value } = useAppData(({ linking: { transfer } }) => ({
    isSender: transfer.engine?.isSender === true,
    lacksWords: transfer.engine?.phase === "done" && !transfer.areWordsThere,
    line: transfer.engine ? transferLine(transfer.engine, transfer.areWordsThere) : "",
    phase: transfer.engine?.phase,
    value: transfer.engine?.phase === "transferring" ? transfer.engine.progress : undefined,
  }));
  const failed = phase === "failed";
  // A failed move fills the bar just as a finished one does; the icon and `data-failed` tell them
  // apart. This flag also turns Cancel into Done.
  const isOver = phase === "failed" || phase === "done";
  const cancel = useAction(() => linking.transfer.cancelTransfer());
  return (
    <GlassCard inset="16px 18px" radius={16} testId="transfer-progress">
      <div className={styles.progress} data-failed={failed}>
        <div className={styles.line} role="status">
          <Icon name={failed ? "error" : phase === "done" ? "checkCircle" : "sync"} size={22} />
          <Text {...worded(line)} />
        </div>
        <BrandProgressBar label="How far the move is" height={8} value={isOver ? 1 : value} />
        {lacksWords && <WordsMissing isSender={isSender} />}
        {isOver ? (
          <VelmuraButton
            label="Done"
            kind={lacksWords ? "secondary" : "primary"}
            onPressed={() => {
              // The count has to be read before `clearResult`, which sets the engine to undefined.
              // In the other order `close` would be called without the number.
              const imported = linking.transfer.engine?.imported;
              linking.transfer.clearResult();
              close(imported);
            }}
          />
        ) : (
          <VelmuraButton label="Cancel" kind="secondary" busy={cancel.busy} onPressed={cancel.run} />
        )}
      </div>
    </GlassCard>
  );
}

/** Says that the 12 words are missing on the new device. They never travel with the chats. */
function WordsMissing({ isSender }: { isSender: boolean }) {
  // `isSender` says whose screen this is: the old device can show the words, the new one is where
  // they are typed.
  return (
    <>
      <Text as="p">
        {isSender
          ? "It doesn’t keep your 12 words yet, so it makes no backups. They don’t travel: look at them here, and type them there."
          : "This device doesn’t keep your 12 words yet, so it makes no backups. They don’t travel: type them here. Your old device shows them under Settings → Account → Recovery phrase."}
      </Text>
      <WordsButton isOld={isSender} />
    </>
  );
}
