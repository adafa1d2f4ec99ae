import type { ReactNode } from "react";
import { VelmuraAppBar } from "#ui/app-bar.tsx";
import type { IconName } from "#ui/elements/icon.tsx";
import { tr } from "#ui/language/tr.ts";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { IconOrb } from "#ui/settings/icon-orb.tsx";
import { Text } from "#ui/text/text.tsx";
import { useTwoPane } from "#ui/two-pane.tsx";
import { BackToChats } from "./back-to-chats.tsx";
import styles from "./empty-tabs.module.css";

export function EchoesShell() {
  // Without the rail there is no other way out: this tab has no bar below it.
  const wayOut = !useTwoPane() && <BackToChats size={26} testId="v4-back-to-chats" />;
  return (
    <EmptyTab name={tr("nav_echoes")} icon="graphicEq" title="Zidure is not open here yet" actions={wayOut} />
  );
}

interface EmptyTabProps {
  name: string;
  icon: IconName;
  title: string;
  actions?: ReactNode;
}

/** The place of a tab that has nothing to show so far. */
function EmptyTab({ name, icon, title, actions }: EmptyTabProps) {
  // As high as the bar of the chat beside it.
  const tall = useTwoPane() !== undefined;
  return (
    <PageScaffold appBar={<VelmuraAppBar title={name} {...{ actions, tall }} />}>
      <div className={styles.empty}>
        <IconOrb name={icon} size={72} />
        <Text as="h2">{title}</Text>
        <NotAvailable />
      </div>
    </PageScaffold>
  );
}

export function NotAvailable() {
  return <Text className={styles.capsule}>Not available in this build</Text>;
}
