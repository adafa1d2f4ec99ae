import type { PageProps } from "#core/pages.ts";
import { BackButton } from "#ui/elements/buttons/back-button.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { ConsentStep } from "./consent-step.tsx";
import styles from "./onboarding.module.css";

/** The agreement on a page of its own, for whoever comes by a link. */
export function ConsentPage({ close }: PageProps) {
  const bar = (
    <header className={styles.bar}>
      <BackButton onClick={() => close()} />
    </header>
  );
  return (
    <PageScaffold appBar={bar}>
      <div className={styles.column}>
        <ConsentStep onAgreed={() => close()} />
      </div>
    </PageScaffold>
  );
}
