import { createRoot } from "react-dom/client";
import "#ui/base.css";
import { loadSodium } from "#crypto/primitives/sodium.ts";
import { Entrance } from "./start-up/entrance.tsx";

// Loads while the page connects to the host. `Program.open` waits for it, and reports a failure.
loadSodium().catch(() => {});

const root = document.getElementById("root");
if (root) createRoot(root).render(<Entrance />);

// A new ticket in the address of an open tab changes only what stands behind the "#".
window.addEventListener("hashchange", () => location.reload());
