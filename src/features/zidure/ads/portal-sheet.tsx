/*
 * Signs a browser in to Zidure Ads with a typed or scanned code, and lists the browsers that are
 * in so that they can be signed out. `portal` does the asking and signing; this body holds the
 * typed text and the last answer about sessions. The list is asked for on opening, after each
 * sign-out, at once after a failed sign-in, and after a delay when one succeeds. Bookings follow
 * below where `canBookBroadcasts` allows them.
 */
import { useCallback, useEffect, useRef, useState } from "react";
import { portalCodes } from "#crypto/zidure/portal-codes.ts";
import { PublicEcho } from "#records/zidure/public-echo.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { VelmuraButton, VelmuraButtonBar } from "#ui/elements/buttons/buttons.tsx";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { webWhen } from "#ui/language/time-labels.ts";
import { showVelmuraSnack, tellOutcome } from "#ui/over/notices/snacks.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { scanCode } from "#ui/scan/scan-code.ts";
import { Text } from "#ui/text/text.tsx";
import { TextField } from "#ui/text/text-field.tsx";
import { useAction } from "#ui/use-action.ts";
import styles from "./ads-sheets.module.css";
import { BroadcastBookings } from "./bookings-list.tsx";
import type { PortalSession } from "./portal.ts";

const sample = "ABCD-EFGH-JKLM";
/** The page in the browser looks every few seconds whether it is in. */
const reloadAfter = 4000;

export function BusinessPortalSheetBody({ echo }: { echo: PublicEcho }) {
  const here = usePlace();
  const { clock, zidure } = useAppState();
  const { portal } = zidure;
  const books = useApp(({ zidure }) => zidure.portal.canBookBroadcasts(echo));
  const [typed, setTyped] = useState("");
  // Neither field is set until the first answer, which shows the ring. An `err` is drawn instead
  // of the list even while an older list is kept, and the next good load clears it.
  const [{ err, list }, setBrowsers] = useState<{ err?: string | undefined; list?: PortalSession[] }>({});
  // Its identity changes only with `echo` or `portal`, so the effect below asks again for another
  // echo but not after every typed letter.
  const load = useCallback(async () => {
    const loaded = await portal.portalSessions(echo);
    // What was there stays when it can't be asked for.
    setBrowsers((before) => (loaded.err === undefined ? loaded : { ...before, err: loaded.err }));
  }, [echo, portal]);
  useEffect(() => void load(), [load]);
  // The pending reload. It starts with a `stop` that does nothing, so the callers needn't check
  // whether a timer was ever set.
  const reload = useRef({ stop() {} });
  useEffect(() => () => reload.current.stop(), []);

  const signIn = useAction(async () => {
    // The whole text is passed on, not just the code in it, because `signPortal` also looks there
    // for the origin that it signs.
    const problem = await portal.signPortal(echo, typed);
    tellOutcome(here, problem, "Signed. The browser showing that code is in.");
    // The sheet may have closed during the wait. A timer set after the cleanup has run would have
    // nobody left to stop it.
    if (here.gone) return;
    // The browser may be signed in, and only the answer was lost.
    if (problem !== undefined) return load();
    // The next code may stand there by now.
    setTyped((now) => (now === typed ? "" : now));
    // Two sign-ins in a row leave one reload, timed from the later: with successes at 0 and 3
    // seconds, it comes at 7 and not at 4.
    reload.current.stop();
    reload.current = clock.after(reloadAfter, load);
  });
  const end = useAction(async (id?: string) => {
    const problem = await portal.endPortalSessions(echo, id);
    tellOutcome(here, problem, id === undefined ? "Signed out of Zidure Ads everywhere." : "Signed out.");
    // Asked for after a failure too, so that the list shows who is still in.
    await load();
  });
  // Signing in and signing out exclude each other: this holds back Scan and the sign-out buttons,
  // while `canSign` covers the sign-in button during a sign-out.
  const busy = signIn.busy || end.busy;

  async function scan(): Promise<void> {
    const text = await scanCode(here);
    // A scan without any text ends silently; only text that holds no code brings up the notice.
    if (!text?.trim() || here.gone) return;
    // A code found here only fills the field. Nothing is signed until the user presses Sign in,
    // with the caution above that button.
    const code = portal.codeOf(text);
    if (code) setTyped(portalCodes.portalCodeShown(code));
    else showVelmuraSnack(here, portal.notACode, { kind: "error" });
  }

  // The same `codeOf` that `signPortal` applies, so the button wakes only for text that would get
  // past its check for a code.
  const canSign = portal.codeOf(typed) !== undefined && !end.busy;
  return (
    <div className={styles.sheet}>
      <Text as="p" slots={[PublicEcho.display(echo), portal.host]} data-testid="portal-what">
        {"The numbers of {0}, by day, in a browser. Open {1}/business.html there and type the code it shows."}
      </Text>
      <Text as="p" className={styles.quiet}>
        The browser is signed in as this profile, by its own key. It is never told your account, and it cannot
        post, moderate or read a message.
      </Text>
      <div className={styles.field}>
        <Text className={styles.caution}>Code from the portal</Text>
        <TextField
          name="Code from the portal"
          hint={sample}
          value={typed}
          onChange={setTyped}
          maxLength={120}
          capitalization="characters"
          plain
          testId="portal-code"
        />
      </div>
      <Text as="p" className={styles.caution} data-testid="portal-caution">
        Sign in only a browser that is in front of you. Whoever shows you a code is the one who gets in.
      </Text>
      <VelmuraButtonBar>
        <VelmuraButton
          label="Sign in"
          icon="login"
          onPressed={canSign ? signIn.run : undefined}
          busy={signIn.busy}
          testId="portal-sign"
        />
        <VelmuraButton
          label="Scan"
          kind="secondary"
          icon="qrCodeScanner"
          onPressed={busy ? undefined : () => void scan()}
          testId="portal-scan"
        />
      </VelmuraButtonBar>
      <Text as="h3">Signed in to the portal</Text>
      {err !== undefined ? (
        <Text as="p" className={styles.problem} data-testid="portal-sessions-error">
          {err}
        </Text>
      ) : (
        <Browsers list={list} busy={busy} onEnd={end.run} />
      )}
      {books && <BroadcastBookings echo={echo} />}
    </div>
  );
}

interface BrowsersProps {
  /** Nothing while it is being asked for. */
  list: readonly PortalSession[] | undefined;
  busy: boolean;
  /** Ends one, or all. */
  onEnd: (id?: string) => void;
}

function Browsers({ list, busy, onEnd }: BrowsersProps) {
  const lang = useLang();
  // No list means not yet answered, which must stay apart from an empty one: that says nobody is
  // signed in.
  if (!list) return <ProgressRing size={20} label="Loading…" />;
  if (list.length === 0)
    return (
      <Text as="p" className={styles.quiet} data-testid="portal-sessions-none">
        No browser is signed in.
      </Text>
    );
  // The last button calls `onEnd` without an id, which `endPortalSessions` turns into "all"; each
  // row passes its own.
  return (
    <>
      {list.map(({ id, last, made }) => (
        <div key={id} className={styles.browser} data-testid={`portal-session-${id}`}>
          <Text slots={[webWhen(made, lang), webWhen(last, lang)]}>{"Signed in {0} · last used {1}"}</Text>
          <IconButton icon="logout" size={18} label="Sign out" disabled={busy} onClick={() => onEnd(id)} />
        </div>
      ))}
      <VelmuraButton
        label="Sign out everywhere"
        kind="secondary"
        onPressed={busy ? undefined : () => onEnd()}
        testId="portal-sessions-end-all"
      />
    </>
  );
}
