import { UnreadableHistory } from "#features/people/contacts/empty-states.tsx";
import { useApp } from "#ui/app-scope.tsx";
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
  const { consented, open, onboarded, unreadable, works } = useApp(({ orgs, storeBoot, zidure }) => ({
    consented: zidure.access.echoConsented,
    open: zidure.access.echoOpen,
    onboarded: zidure.v4.onboarded,
    unreadable: storeBoot.unreadable,
    works: orgs.isWorkAccount,
  }));
  if (works)
    return (
      <Closed
        title={notForWork}
        text="A work account has no Zidure. Switch to your own account in the account menu at the top to open it."
      />
    );
  // What Zidure keeps is closed with the chats, and whether it is open is part of that.
  if (unreadable)
    return (
      <PageScaffold appBar={<V4Header />}>
        <UnreadableHistory />
      </PageScaffold>
    );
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

function Closed({ title, text }: { title: Words; text: Words }) {
  return (
    <PageScaffold appBar={<V4Header />}>
      <V4Empty icon="graphicEq" title={title} text={text} />
    </PageScaffold>
  );
}
