import { refuseBrowserActions } from "./browser-actions";
import { hideOwnAddresses } from "./hidden-address";

// Runs in every frame of the page's own host, and last.
refuseBrowserActions();
hideOwnAddresses();

// The page never goes anywhere, but it may save a file. Stopped here, a link doesn't even begin to
// unload it, so that the question whether it may be unloaded always means that the window is to close.
navigation.addEventListener("navigate", (event) => {
  if (!event.hashChange && event.downloadRequest === null) event.preventDefault();
});
