import type { ReactNode } from "react";
import { VelmuraLogo } from "#ui/brand/velmura-logo.tsx";
import { BackButton } from "#ui/elements/buttons/back-button.tsx";
import { TextButton } from "#ui/elements/buttons/buttons.tsx";
import type { Words } from "#ui/language/lang.ts";
import { TipButton } from "#ui/over/notices/tip-button.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { Text, worded } from "#ui/text/text.tsx";
import { useChangedForm } from "#ui/use-changed-form.ts";
import { type RefreshProps, V4Pull, V4RefreshButton } from "../../elements/pages/refreshing.tsx";
import styles from "./tool-page.module.css";

interface ToolPageProps {
  title: Words;
  /** Whether something was changed. A page that has nothing to save doesn't say. */
  dirty?: boolean | undefined;
  /** Whether the user has, where that isn't the same. */
  changed?: boolean | undefined;
  saving?: boolean;
  onSave?: (() => void) | undefined;
  /** For a page whose content can be fetched anew. */
  refresh?: RefreshProps;
  children: ReactNode;
}

/** A page of the tools with which a community is run. */
export function ToolPage({
  title,
  dirty,
  changed = dirty,
  saving = false,
  onSave,
  refresh,
  children,
}: ToolPageProps) {
  const { app, leave } = usePlace();
  useChangedForm(changed === true && !saving);
  const bar = (
    <header className={styles.bar}>
      <BackButton onClick={() => leave?.()} />
      <Text {...worded(title)} as="h1" maxLines={1} />
      <div className={styles.actions}>
        {refresh && <V4RefreshButton {...refresh} />}
        {dirty !== undefined && (
          <TextButton
            label="Save"
            busy={saving}
            onPressed={dirty ? onSave : undefined}
            testId="v4-tools-save"
          />
        )}
        <TipButton label="Back to Chats" className={styles.home} onClick={() => app.navigation.goHome()}>
          <VelmuraLogo size={26} />
        </TipButton>
      </div>
    </header>
  );
  return (
    <div className={styles.page}>
      <PageScaffold appBar={bar}>
        {refresh && <V4Pull {...refresh} />}
        {children}
      </PageScaffold>
    </div>
  );
}
