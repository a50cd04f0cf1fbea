/*
 * Connects the memory page's channels to the services, each with a parser for the payload and a
 * function that answers. Browsing and opening use the parsers below, which fill gaps with empty
 * values, so the services get complete requests with the expected types.
 */
import {
  MEMORY_BROWSE_CHANNEL,
  MEMORY_GRAPH_SESSION_GET_CHANNEL,
  MEMORY_GRAPH_SESSION_SET_CHANNEL,
  MEMORY_OPEN_CHANNEL,
} from "../../../bridge/channels";
import { isPlainObject, isString } from "../../../common/checks";
import type { MemoryBrowseRequest } from "../../../common/memory-documents";
import { handle, ignored } from "../../core/requests";
import type { Services } from "../../services";
import type { DocumentName } from "./document-body";
import { parseMemoryGraphSession } from "./graph-session";

/**
 * Counted after trimming, so blanks around a query don't use it up.
 */
const QUERY_CAP = 512;

export function registerMemoryDocumentRequests(services: Services): void {
  handle(MEMORY_BROWSE_CHANNEL, browseRequest, services.browseActiveMemory);
  // A document without a text is still answered with an object, { body: null }.
  handle(MEMORY_OPEN_CHANNEL, openRequest, async (request) => ({
    body: await services.readMemoryBody(request),
  }));
  // Both functions are handed over without their object, so they must not rely on `this`.
  const { memoryGraphSession } = services;
  handle(MEMORY_GRAPH_SESSION_GET_CHANNEL, ignored, memoryGraphSession.get);
  handle(MEMORY_GRAPH_SESSION_SET_CHANNEL, parseMemoryGraphSession, memoryGraphSession.set);
}

// Neither refuses anything: what is missing or wrong counts as empty.

function browseRequest(payload: unknown): Required<MemoryBrowseRequest> {
  // Only a literal true asks for documents; "true" or 1 counts as false.
  return {
    query: textField(payload, "query").trim().slice(0, QUERY_CAP),
    project: textField(payload, "project"),
    withDocuments: isPlainObject(payload) && payload.withDocuments === true,
  };
}

/**
 * An empty id passes here; createDocumentBodies answers it with null.
 */
function openRequest(payload: unknown): DocumentName {
  return {
    id: textField(payload, "id"),
    pathHint: textField(payload, "pathHint"),
    sourcePath: textField(payload, "sourcePath"),
    workspace: textField(payload, "workspace"),
    project: textField(payload, "project"),
  };
}

function textField(payload: unknown, name: string): string {
  const value = isPlainObject(payload) ? payload[name] : undefined;
  return isString(value) ? value : "";
}
