/*
 * Scans the code of a new device, has the user compare six digits, and passes the request to
 * `linking.holder`. The path runs from `take`, which picks the first text with the link mark,
 * through `serve`, which parses it and asks the question, to `handOver`, which does the linking.
 * What the question says follows from `devices.linkV3`, refreshed when the page opens. Unless the
 * page has gone by then, the outcome is handed to `close` as a text.
 */
import { useEffect, useRef } from "react";
import type { PageProps } from "#core/pages.ts";
import { useAppState } from "#ui/app-scope.tsx";
import { VelmuraButton, VelmuraButtonBar } from "#ui/elements/buttons/buttons.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { showVelmuraModal } from "#ui/over/sheets/sheets.tsx";
import { CameraProblemView } from "#ui/scan/camera-problem-view.tsx";
import { Scanner } from "#ui/scan/scanner.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { useNoWayBack } from "#ui/use-way-back.ts";
import styles from "./link.module.css";
import { codeFor, type LinkRequest, linkMark, parseLinkQr, takesWords } from "./link-request.ts";

/** Closes with what went wrong; with an empty text when the new device was let in. */
interface LinkScanScreenProps extends PageProps<string> {
  /** The account is to move to the new device. */
  forMove: boolean;
}

/** On a device with the words: scans the code of a new device, and lets that into the account. */
export function LinkScanScreen({ forMove, close }: LinkScanScreenProps) {
  const here = usePlace();
  const { devices, linking, log } = useAppState();
  // A ref and not state, because it has to count at once: the scanner may report the same code
  // again before the next render.
  const taken = useRef(false);
  useEffect(() => {
    log("device", "link_scan_open");
    // What the user is asked depends on how the relay lets devices in now.
    void devices.refreshDevices();
  }, [devices, log]);

  // Passes on exactly what the user agreed to. The holder checks it against the relay's current
  // state before any words are sent.
  const handOver = useAction(async (request: LinkRequest, wordsMayGo: boolean) => {
    const refusal = await linking.holder.provisionScannedDevice(request, { wordsMayGo, forMove });
    close(refusal ?? "");
  });
  // Whoever left would never read what came of it.
  useNoWayBack(handOver.busy);

  // Reached once per page, as `taken` is not reset. Every way out closes the page, except when it
  // has already gone.
  async function serve(text: string): Promise<void> {
    const request = parseLinkQr(text);
    if (!request) return close("That QR isn’t a Velmura device-link code.");
    // Worked out once, for both the question and the holder. If a code with an `ofp` is scanned
    // while `linkV3` is on, this is false and the user reads that the words stay. Should the relay
    // switch that off before the answer, the holder refuses instead of sending them.
    const wordsMayGo = takesWords(request, devices.linkV3);
    const question = { request, forMove, wordsMayGo };
    // Can't be dismissed, so that the answer comes from one of the two buttons.
    const isSure = await showVelmuraModal<HandOverProps, boolean>(here, ConfirmHandOver, question, {
      isDismissible: false,
    });
    // The page may have been left while the question was open. Then even a yes no longer counts.
    if (here.gone) return;
    if (isSure) return handOver.run(request, wordsMayGo);
    log("device", "link_declined");
    close("Cancelled — nothing was shared.");
  }

  // Tells the scanner whether the text was taken. After the first code, further texts are
  // swallowed, so a second question can't open over the first.
  function take(text: string): boolean {
    if (taken.current) return true;
    // Other codes in view are passed over without ending the scan. A damaged code that still has
    // the mark goes on to `serve`, so the user hears about it.
    if (!text.includes(linkMark)) return false;
    taken.current = true;
    // Not waited for, since the scanner needs its answer now and the question can stay open for
    // long.
    here.app.aside("link_scan_fail", serve(text));
    return true;
  }

  return (
    <Scanner
      title={forMove ? "Move to a new device" : "Link a new device"}
      hint="Point at the QR on the device you’re linking"
      onText={take}
      problemView={({ refused }) => (
        <CameraProblemView
          title="Camera unavailable"
          text="Allow camera access for Velmura, then try again."
          refused={refused}
        />
      )}
    >
      {handOver.busy && (
        <div className={styles.busy} role="status">
          <ProgressRing size={28} stroke={2.5} />
          <Text>Sending your identity securely…</Text>
        </div>
      )}
    </Scanner>
  );
}

interface HandOverProps {
  request: LinkRequest;
  forMove: boolean;
  wordsMayGo: boolean;
}

/**
 * The digits are computed here from the scanned `rid` and `key`, not received from the other
 * device, so they match only if it shows the code that was scanned. They keep their leading zeros:
 * a remainder of 42 shows as 000042.
 */
function ConfirmHandOver({
  request: { key, rid, wordless },
  forMove,
  wordsMayGo,
  close,
}: HandOverProps & PageProps<boolean>) {
  const { word } = useAppState().program.platform.device;
  const title = wordless ? "Link this browser?" : "Add this device?";
  return (
    <div className={styles.confirmation}>
      <Icon name="warning" size={40} />
      <Text as="h2">{forMove ? "Move to this device?" : title}</Text>
      <Text as="h3">CONFIRMATION CODE</Text>
      <Text as="p" verbatim className={styles.digits} data-testid="confirm-code">
        {codeFor(rid, key)}
      </Text>
      <Text as="p">
        These six digits must be showing on the other device, right now, in front of you. If there is no such
        device, stop — you are being asked to scan somebody else’s code.
      </Text>
      <div className={styles.meaning}>
        <Text as="p">{meaningOf(wordless, wordsMayGo, word)}</Text>
        {forMove && <Text as="p">It is also sent all your chats, with their photos and files.</Text>}
      </div>
      <VelmuraButtonBar fullWidth>
        <VelmuraButton label="The digits match — continue" onPressed={() => close(true)} />
        <VelmuraButton label="Cancel" kind="secondary" onPressed={() => close(false)} />
      </VelmuraButtonBar>
    </div>
  );
}

/**
 * The words come first because they weigh most. A browser doesn't reach that branch, as
 * `takesWords` is false for a wordless request.
 */
function meaningOf(wordless: boolean, wordsMayGo: boolean, word: string): string {
  if (wordsMayGo) {
    return "Continuing sends your recovery phrase to that device. It becomes a full holder of your identity and can read every message you receive from then on — and that cannot be taken back. Only continue for a device you own and are holding.";
  }
  return wordless
    ? `Continuing links that browser to your account. It gets keys of its own, and can read and send your messages from then on. Your 12 words are not sent: they stay on this ${word}. You can remove the browser at any time in Settings → Account → Linked devices. Only continue for a browser you are sitting at.`
    : `Continuing links that device to your account. It gets keys of its own, and can read and send your messages from then on. Your 12 words are not sent: they stay on this ${word}. You can remove the device at any time in Settings → Account → Linked devices. Only continue for a device you own and are holding.`;
}
