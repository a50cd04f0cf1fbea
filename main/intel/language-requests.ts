/*
 * Connects the channels for language servers and language features to the services that do the
 * work. Each payload passes a parser first, so handlers see only checked fields. Channels that
 * manage servers mostly pass straight through to the slots, while questions about a document first
 * report which window is asking. The parsers are constants further down; that works because they
 * are read when the registering function is called, after the module has loaded.
 */
import {
  LANGUAGE_SERVICES_ANSWER_CONSENT_CHANNEL,
  LANGUAGE_SERVICES_BROWSE_CHANNEL,
  LANGUAGE_SERVICES_RESTART_CHANNEL,
  LANGUAGE_SERVICES_SAVE_CHANNEL,
  LANGUAGE_SERVICES_START_CHANNEL,
  LANGUAGE_SERVICES_STATUS_CHANNEL,
  LANGUAGE_SERVICES_STOP_CHANNEL,
  LSP_COMPLETION_CHANNEL,
  LSP_CONFIG_CHANNEL,
  LSP_DEFINITION_CHANNEL,
  LSP_FEATURES_CHANNEL,
  LSP_FORMAT_CHANNEL,
  LSP_HOVER_CHANNEL,
  LSP_REFERENCES_CHANNEL,
  LSP_SAVE_CHANNEL,
  LSP_START_CHANNEL,
  LSP_STOP_CHANNEL,
} from "../../bridge/channels";
import {
  isBoolean,
  isRootId,
  isString,
  isUuid,
  orNull,
  textOf,
  wholeNumber,
} from "../../common/checks";
import { MAX_POSITION } from "../../common/language-features";
import { OVERRIDE_LIMIT } from "../../common/language-services";
import { isLanguageSlotId, slotForLanguageId, slotLabel } from "../../common/language-slots";
import type { ProjectFileRef } from "../../common/projects";
import type { Sender } from "../../desktop/desktop";
import { payload } from "../core/payload";
import { handle, noPayload } from "../core/requests";
import type { Services } from "../services";
import { parseLspConfig } from "./lsp-config";

const REJECTED_SERVICES = "Rejected language services";
const REJECTED_SERVER = "Rejected language server";
const REJECTED_REQUEST = "Rejected language request";

export function registerLanguageRequests(services: Services): void {
  const { languageServers, languageSlots, languageFeatures, lspConfig, desktop } = services;
  const { openDocuments } = services;

  // The project may be absent from the payload, and then counts as null.
  handle(LANGUAGE_SERVICES_STATUS_CHANNEL, parseStatus, ({ projectId = null }) =>
    languageSlots.status(projectId),
  );
  handle(LANGUAGE_SERVICES_SAVE_CHANNEL, parseSave, languageSlots.saveOverride);
  handle(LANGUAGE_SERVICES_BROWSE_CHANNEL, parseSlot, async ({ slot }, { window }) => {
    const title = `Choose ${slotLabel(slot)} executable`;
    // The dialog gets a parent only when the request came with a window.
    const files = await desktop.openFile({ title, ...(window && { parent: window }) });
    // Anything but exactly one file, such as a cancelled dialog, is answered with null.
    return { path: files.length === 1 ? (files[0] ?? null) : null };
  });
  handle(LANGUAGE_SERVICES_START_CHANNEL, parseSlot, ({ slot }) =>
    languageServers.start({ slot, manual: true }),
  );
  handle(LANGUAGE_SERVICES_STOP_CHANNEL, parseSlot, ({ slot }) => languageServers.stop(slot));
  handle(LANGUAGE_SERVICES_RESTART_CHANNEL, parseSlot, ({ slot }) => languageServers.restart(slot));
  handle(
    LANGUAGE_SERVICES_ANSWER_CONSENT_CHANNEL,
    parseConsent,
    ({ requestId, allowed }, { pageId }) => {
      // The page's id goes along with the answer. False means that the answer was not accepted,
      // and the caller gets an error.
      const isAsked = services.answerServerConsent(requestId, allowed, pageId);
      if (!isAsked) throw new Error(REJECTED_SERVICES);
    },
  );

  handle(LSP_CONFIG_CHANNEL, noPayload(REJECTED_SERVER), lspConfig.load);
  handle(LSP_SAVE_CHANNEL, parseLspConfig, lspConfig.save);
  handle(LSP_START_CHANNEL, parseStart, async (start) => {
    // A manual start may ask about a project's server again after the user has said no; an
    // automatic one may not.
    await languageServers.start({ ...start, manual: true });
    return { started: true as const };
  });
  handle(LSP_STOP_CHANNEL, noPayload(REJECTED_SERVER), languageServers.stopAll);

  /** Windows may hold different texts of a document: the answer is for the one that asks. */
  const aboutOwnText =
    <T extends ProjectFileRef, R>(ask: (request: T) => R) =>
    (request: T, sender: Sender) => {
      // This has to come before ask, which looks up the tracked document as soon as it is called.
      openDocuments.used(sender, request);
      return ask(request);
    };
  handle(LSP_HOVER_CHANNEL, parsePosition, aboutOwnText(languageFeatures.hover));
  handle(LSP_COMPLETION_CHANNEL, parsePosition, aboutOwnText(languageFeatures.complete));
  handle(LSP_DEFINITION_CHANNEL, parsePosition, aboutOwnText(languageFeatures.define));
  handle(LSP_REFERENCES_CHANNEL, parsePosition, aboutOwnText(languageFeatures.references));
  handle(LSP_FORMAT_CHANNEL, parseFormat, aboutOwnText(languageFeatures.format));
  // Hints depend on the path and the slot's server alone, so no window's text needs to be brought
  // in.
  handle(LSP_FEATURES_CHANNEL, parseFeatures, languageFeatures.hints);
}

const isPosition = wholeNumber(0, MAX_POSITION);
/**
 * Shared by the position and format parsers, so both accept the same documents.
 */
const document = { rootId: isRootId, relativePath: textOf(1, 1024) };
/**
 * Empty text passes, since only the length is limited.
 */
const isOverride = (value: unknown): value is string =>
  isString(value) && value.length <= OVERRIDE_LIMIT;

const parsePosition = payload(REJECTED_REQUEST, {
  ...document,
  line: isPosition,
  character: isPosition,
});
/**
 * One tab or one to eight spaces. Nine spaces, or a tab mixed with spaces, are refused, which also
 * bounds the tab size that the format request derives from the length.
 */
const isIndentUnit = (value: unknown): value is string =>
  isString(value) && /^(?:\t| {1,8})$/.test(value);
const parseFormat = payload(REJECTED_REQUEST, { ...document, indentUnit: orNull(isIndentUnit) });
const parseFeatures = payload(REJECTED_REQUEST, { relativePath: document.relativePath });

/**
 * The second set holds fields that may be left out, which is why the status handler has a default
 * for projectId.
 */
const parseProject = payload(REJECTED_SERVICES, {}, { projectId: orNull(isUuid) });
/** Without a project, none is searched. */
const parseStatus = (value: unknown) => parseProject(value ?? {});
const parseSlot = payload(REJECTED_SERVICES, { slot: isLanguageSlotId });
const parseSave = payload(REJECTED_SERVICES, {
  projectId: orNull(isUuid),
  slot: isLanguageSlotId,
  override: isOverride,
});
const parseConsent = payload(REJECTED_SERVICES, { requestId: isUuid, allowed: orNull(isBoolean) });

/**
 * A pair gives its field a message of its own in place of the general one.
 */
const parseStartFields = payload(REJECTED_SERVER, {
  projectId: [isRootId, "Unknown project"],
  languageId: [isString, "Unknown language"],
});

function parseStart(value: unknown) {
  const { projectId, languageId } = parseStartFields(value);
  // Several language ids can share a slot: "typescriptreact" leads to "typescript". An id without
  // a slot is refused here, so start is always given one.
  const slot = slotForLanguageId(languageId);
  if (!slot) throw new Error("Unknown language");
  return { projectId, slot };
}
