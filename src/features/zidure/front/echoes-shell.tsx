/*
 * Chooses what the tab shows: a notice, a spinner, the onboarding or the public home. The gates
 * are tried from top to bottom and the first that holds decides, so their order matters and each
 * may count on those before it. What they test is read from the app state in one go, together with
 * a state of the history that is worked out from the store, the home and the quiet session.
 */
import type { AppState } from "#core/hall.ts";
import { hiddenHistory, UnreadableHistory } from "#features/people/contacts/empty-states.tsx";
import { useApp } from "#ui/app-scope.tsx";
import type { IconName } from "#ui/elements/icons/icon.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import type { Words } from "#ui/language/lang.ts";
import { PlaceScope } from "#ui/over/place-scope.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { V4Empty } from "../elements/pages/v4-empty.tsx";
import { V4Header } from "../elements/pages/v4-header.tsx";
import { notForWork } from "../service/refusal-texts.ts";
import styles from "./echoes-shell.module.css";
import { V4Onboarding } from "./onboarding/onboarding.tsx";
import { PublicHome } from "./public-home.tsx";

/** The tab of the home with the public side, or what stands before it. */
export function EchoesShell() {
  return (
    <PlaceScope isPublic>
      <div className={styles.ground}>
        <Gates />
      </div>
    </PlaceScope>
  );
}

function Gates() {
  const { consented, history, open, onboarded, works } = useApp((app) => ({
    consented: app.zidure.access.echoConsented,
    history: historyOf(app),
    open: app.zidure.access.echoOpen,
    onboarded: app.zidure.v4.onboarded,
    works: app.orgs.isWorkAccount,
  }));
  // This comes first, so a work account sees neither the state of its history nor a request for
  // consent.
  if (works)
    return (
      <Closed
        title={notForWork}
        text="A work account has no Zidure. Switch to your own account in the account menu at the top to open it."
      />
    );
  // What Zidure keeps comes and goes with the chats, and the answers to all that follows are part of that.
  if (history === "hidden")
    return <Closed icon="warning" title={hiddenHistory.title} text={hiddenHistory.body} />;
  // Two states are left here: "unreadable" gets its explanation, and "opening" a spinner until the
  // home is open.
  if (history !== "open")
    return (
      <PageScaffold appBar={<V4Header />}>
        <div className={styles.history}>
          {history === "unreadable" ? <UnreadableHistory /> : <ProgressRing size={28} label="Loading…" />}
        </div>
      </PageScaffold>
    );
  // Consent is asked even where Zidure isn't open. The full onboarding comes only if it is open
  // and not yet done; otherwise the agreement alone is shown, and after it the gates below decide.
  if (!consented) return <V4Onboarding consentOnly={onboarded || !open} />;
  if (!open)
    return (
      <Closed
        title="Zidure is not open here yet"
        text="Zidure opens on this rail from the Ops console. Your chats are untouched."
      />
    );
  return onboarded ? <PublicHome /> : <V4Onboarding />;
}

/** The quiet session doesn't tell what is wrong with its history, as its list of chats doesn't. */
function historyOf({ quiet, storeBoot, zidure }: AppState): "opening" | "open" | "unreadable" | "hidden" {
  // With a readable store the quiet session waits for the home like any other. The order of the
  // next two lines matters: a decoy has to be answered before the reason is looked at.
  if (!storeBoot.unreadable) return zidure.home.isOpen ? "open" : "opening";
  if (quiet.decoyActive) return "open";
  return storeBoot.dbFromFuture === undefined ? "unreadable" : "hidden";
}

interface ClosedProps {
  icon?: IconName;
  title: Words;
  text: Words;
}

function Closed({ icon = "graphicEq", title, text }: ClosedProps) {
  return (
    <PageScaffold appBar={<V4Header />}>
      <V4Empty icon={icon} title={title} text={text} />
    </PageScaffold>
  );
}
