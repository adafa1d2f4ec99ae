/*
 * Frames the profile form as a page with a back button. Finishing calls `close`, which carries no
 * result: showCreateHandle reads `myVoice` again afterwards to learn whether there is a handle.
 */
import type { PageProps } from "#core/pages.ts";
import { BackButton } from "#ui/elements/buttons/back-button.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { V4ProfileSetup } from "./profile-setup.tsx";
import styles from "./profile-setup-page.module.css";

/** The @handle on a page of its own. */
export function V4ProfileSetupPage({ close }: PageProps<void>) {
  const { pages } = usePlace().app;
  const bar = (
    <header className={styles.bar}>
      <BackButton onClick={() => pages.back()} />
    </header>
  );
  return (
    <PageScaffold appBar={bar}>
      <V4ProfileSetup onDone={close} />
    </PageScaffold>
  );
}
