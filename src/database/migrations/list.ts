import type { Migration } from 'kysely/migration'
import type { MigrationName } from './names.ts'
import * as init from './steps/1757893743063_init.ts'
import * as readiumV3 from './steps/1762703910761_readium_v3.ts'
import * as insert from './steps/1764206663395_insert.ts'
import * as serverCascadeDelete from './steps/1766770316988_server_cascade_delete.ts'
import * as timestampReal from './steps/1766772044082_timestamp_real.ts'
import * as addCrispWhiteTheme from './steps/1767276420645_add_crisp_white_theme.ts'
import * as insertLogLevel from './steps/1770082660466_insert_log_level.ts'
import * as addClipsToReadaloud from './steps/1770341616012_add_clips_to_readaloud.ts'
import * as addLastListBooksResponseToServer from './steps/1770771063246_add_last_list_books_response_to_server.ts'
import * as addServerProviderFields from './steps/1772200000000_add_server_provider_fields.ts'
import * as backfillServerProviderFields from './steps/1772200000001_backfill_server_provider_fields.ts'
import * as insertHomeTabsStartupPreferences from './steps/1772280000000_insert_home_tabs_startup_preferences.ts'
import * as insertNetworkPreferences from './steps/1772283600000_insert_network_preferences.ts'
import * as insertMissingPreferences from './steps/1775400000000_insert_missing_preferences.ts'
import * as serverConnectionHealth from './steps/1776100000000_server_connection_health.ts'
import * as serverLibraries from './steps/1776100000001_server_libraries.ts'
import * as addServerBookUuid from './steps/1776200000000_add_server_book_uuid.ts'
import * as fixServerBookUuidIndex from './steps/1776200000001_fix_server_book_uuid_index.ts'
import * as serverConnectionLabel from './steps/1776300000000_server_connection_label.ts'
import * as serverEnabled from './steps/1776400000000_server_enabled.ts'
import * as opdsEntryId from './steps/1776500000000_opds_entry_id.ts'
import * as patreonPostId from './steps/1777000000000_patreon_post_id.ts'
import * as plexServerColumns from './steps/1778000000000_plex_server_columns.ts'
import * as plexConnections from './steps/1779000000000_plex_connections.ts'
import * as plexLastSyncedAt from './steps/1780000000000_plex_last_synced_at.ts'
import * as renameStatuses from './steps/1781000000000_rename_statuses.ts'
import * as insertPatchNotesPreference from './steps/1782000000000_insert_patch_notes_preference.ts'
import * as downloadFailedAttempts from './steps/1783000000000_download_failed_attempts.ts'
import * as fixDownloadFailedAttemptsCasing from './steps/1784000000000_fix_download_failed_attempts_casing.ts'
import * as addListsAndFixStatuses from './steps/1785000000000_add_lists_and_fix_statuses.ts'
import * as dropCollections from './steps/1787000000000_drop_collections.ts'
import * as removePositionCascade from './steps/1787000000001_remove_position_cascade.ts'
import * as addDeepViewEntities from './steps/1788000000000_add_deep_view_entities.ts'
import * as addServerLastSyncedAt from './steps/1789000000000_add_server_last_synced_at.ts'
import * as listManagement from './steps/1791000000000_list_management.ts'
import * as addOpdsIndex from './steps/1792000000000_add_opds_index.ts'
import * as addEbookSourceUrl from './steps/1793000000000_add_ebook_source_url.ts'
import * as addBookServerUpdatedAt from './steps/1794000000000_add_book_server_updated_at.ts'
import * as addBookStorageDir from './steps/1795000000000_add_book_storage_dir.ts'
import * as addReadaloudGenerated from './steps/1796000000000_add_readaloud_generated.ts'
import * as addAudiobookChaptersSyncedAt from './steps/1797000000000_add_audiobook_chapters_synced_at.ts'
import * as addListAutoGenerateNarration from './steps/1798000000000_add_list_auto_generate_narration.ts'
import * as addListShortName from './steps/1799000000000_add_list_short_name.ts'
import * as tbrShortNameDefault from './steps/1800000000000_tbr_short_name_default.ts'
import * as tbrDefaultColor from './steps/1801000000000_tbr_default_color.ts'
import * as addNarrationJob from './steps/1802000000000_add_narration_job.ts'
import * as addListAutoDelete from './steps/1803000000000_add_list_auto_delete.ts'
import * as addAutoDeleteSchedule from './steps/1804000000000_add_auto_delete_schedule.ts'
import * as addPlexResources from './steps/1806000000000_add_plex_resources.ts'
import * as dedupePlexServers from './steps/1807000000000_dedupe_plex_servers.ts'
import * as addReadingSessions from './steps/1808000000000_add_reading_sessions.ts'
import * as sanitizeStorageDirs from './steps/1809000000000_sanitize_storage_dirs.ts'
import * as removeSepiaAppTheme from './steps/1810000000000_remove_sepia_app_theme.ts'
import * as createNotificationSubscription from './steps/1811000000000_create_notification_subscription.ts'
import * as createNotificationState from './steps/1812000000000_create_notification_state.ts'
import * as insertNotificationPreferences from './steps/1813000000000_insert_notification_preferences.ts'
import * as addCreatorAuthorInfo from './steps/1814000000000_add_creator_author_info.ts'
import * as addListAutoRemoveCompleted from './steps/1815000000000_add_list_auto_remove_completed.ts'
import * as resetPlexChapterStamps from './steps/1816000000000_reset_plex_chapter_stamps.ts'
import * as serverConnectionTopology from './steps/1817000000000_server_connection_topology.ts'
import * as tabsOrderAndVisibility from './steps/1818000000000_tabs_order_and_visibility.ts'
import * as insertShelfDensityPreference from './steps/1819000000000_insert_shelf_density_preference.ts'
import * as downloadLastError from './steps/1820000000000_download_last_error.ts'
import * as accentIconToColorway from './steps/1821000000000_accent_icon_to_colorway.ts'
import * as removedFromServer from './steps/1822000000000_removed_from_server.ts'
import * as trueBlackTheme from './steps/1824000000000_true_black_theme.ts'
import * as bookIdentifiers from './steps/1825000000000_book_identifiers.ts'
import * as bookLinks from './steps/1826000000000_book_links.ts'
import * as bookEntryMember from './steps/1827000000000_book_entry_member.ts'
import * as serverColor from './steps/1828000000000_server_color.ts'
import * as seedAutoLinkBooks from './steps/1829000000000_seed_auto_link_books.ts'
import * as readingSessionSleep from './steps/1830000000000_reading_session_sleep.ts'
import * as coverLocalPath from './steps/1831000000000_cover_local_path.ts'
import * as positionSettled from './steps/1832000000000_position_settled.ts'
import * as localContentKey from './steps/1833000000000_local_content_key.ts'
import * as readaloudSwapIntent from './steps/1834000000000_readaloud_swap_intent.ts'
import * as positionSeed from './steps/1835000000000_position_seed.ts'
import * as preferredCopy from './steps/1836000000000_preferred_copy.ts'
import * as readaloudCreate from './steps/1837000000000_readaloud_create.ts'
import * as readaloudCreateColumns from './steps/1838000000000_readaloud_create_columns.ts'
import * as serverPrimaryFormats from './steps/1839000000000_server_primary_formats.ts'
import * as positionHistory from './steps/1840000000000_position_history.ts'
import * as voduroMarginsOverSafeArea from './steps/1841000000000_voduro_margins_over_safe_area.ts'
import * as downloadOrigin from './steps/1842000000000_download_origin.ts'
import * as asciiStorageDirs from './steps/1843000000000_ascii_storage_dirs.ts'
import * as readingAccounts from './steps/1844000000000_reading_accounts.ts'
import * as bookProviderLinks from './steps/1845000000000_book_provider_links.ts'
import * as providerOutbox from './steps/1846000000000_provider_outbox.ts'
import * as defaultServerNames from './steps/1847000000000_default_server_names.ts'
import * as bookMetadataOverride from './steps/1848000000000_book_metadata_override.ts'
import * as plexAudioFactsBackfill from './steps/1850000000000_plex_audio_facts_backfill.ts'
import * as hardcoverUserBookOrigin from './steps/1851000000000_hardcover_user_book_origin.ts'
import * as royalRoadFiction from './steps/1852000000000_royal_road_fiction.ts'
import * as royalRoadBook from './steps/1853000000000_royal_road_book.ts'
import * as storyLectern from './steps/1860000000000_story_lectern.ts'
import * as podcasts from './steps/1861000000000_podcasts.ts'
import * as podcastEpisodeDownloadOrigin from './steps/1861100000000_podcast_episode_download_origin.ts'
import * as notificationSubscriptionFormat from './steps/1861500000000_notification_subscription_format.ts'
import * as linkInputStamp from './steps/1862000000000_link_input_stamp.ts'
import * as progressStamp from './steps/1862100000000_progress_stamp.ts'
import * as audiobookTranscript from './steps/1862200000000_audiobook_transcript.ts'
import * as deepViewSource from './steps/1862300000000_deep_view_source.ts'
import * as patreonMembership from './steps/1862400000000_patreon_membership.ts'
import * as repairBookIdentifiers from './steps/1862500000000_repair_book_identifiers.ts'
import * as bookOrbit from './steps/1862600000000_bookorbit.ts'
import * as bookOrbitCoverUrls from './steps/1862700000000_bookorbit_cover_urls.ts'
import * as keepDeclinedAutoLinkOff from './steps/1862800000000_keep_declined_auto_link_off.ts'
import * as downloadedBytes from './steps/1862900000000_downloaded_bytes.ts'
import * as positionReading from './steps/1863000000000_position_reading.ts'
import * as addressesWithoutLogins from './steps/1863100000000_addresses_without_logins.ts'
import * as numberedKeys from './steps/1863200000000_numbered_keys.ts'
import * as recountPositions from './steps/1863300000000_recount_positions.ts'
import * as unsentStatus from './steps/1863400000000_unsent_status.ts'
import * as placesOfLinkedBooks from './steps/1863500000000_places_of_linked_books.ts'
import * as statusSetAt from './steps/1863600000000_status_set_at.ts'
import * as whoseFiles from './steps/1863600000000_whose_files.ts'
import * as formerBook from './steps/1863700000000_former_book.ts'
import * as outboxAccount from './steps/1863800000000_outbox_account.ts'
import * as undoValues from './steps/1863900000000_undo_values.ts'
import * as replacedFiles from './steps/1864000000000_replaced_files.ts'
import * as firstAuthor from './steps/1864100000000_first_author.ts'
import * as audioFileNames from './steps/1864200000000_audio_file_names.ts'
import * as keysOfTracks from './steps/1864300000000_keys_of_tracks.ts'
import * as repeatedChapters from './steps/1864400000000_repeated_chapters.ts'
import * as seriesKeys from './steps/1864500000000_series_keys.ts'
import * as matchesByTitle from './steps/1864600000000_matches_by_title.ts'
import * as lostReadalouds from './steps/1864700000000_lost_readalouds.ts'
import * as outdatedCovers from './steps/1864800000000_outdated_covers.ts'
import * as heardPage from './steps/1864900000000_heard_page.ts'
import * as booksByName from './steps/1865000000000_books_by_name.ts'
import * as recordedBooks from './steps/1865100000000_recorded_books.ts'
import * as jumpedPlaces from './steps/1865200000000_jumped_places.ts'
import * as finishedCopies from './steps/1865300000000_finished_copies.ts'

/** Most steps name their functions after themselves, such as `bookLinksUp` and `bookLinksDown`. */
function named(step: Record<string, unknown>): Migration {
  const find = (end: string) => Object.entries(step).find(([name]) => name.endsWith(end))?.[1]
  return { up: find('Up'), down: find('Down') } as Migration
}

// Migrations that no longer do anything, but are recorded by name in existing libraries
const nothing: Migration = { up: async () => {}, down: async () => {} }

/**
 * The migrations of the library database. They run in the order of `migrationNames`, to which a new one is added, too.
 * A released migration must never change.
 */
export const migrations: Record<MigrationName, Migration> = {
  '1762703910761_readium_v3': readiumV3,
  '1764206663395_insert': insert,
  '1766770316988_server_cascade_delete': serverCascadeDelete,
  '1766772044082_timestamp_real': timestampReal,
  '1767276420645_add_crisp_white_theme': addCrispWhiteTheme,
  '1767587419181_add_notes': nothing,
  '1770082660466_insert_log_level': insertLogLevel,
  '1770341616012_add_clips_to_readaloud': addClipsToReadaloud,
  '1770771063246_add_last_list_books_response_to_server': addLastListBooksResponseToServer,
  '1772200000000_add_server_provider_fields': addServerProviderFields,
  '1772200000001_backfill_server_provider_fields': backfillServerProviderFields,
  '1772280000000_insert_home_tabs_startup_preferences': insertHomeTabsStartupPreferences,
  '1772283600000_insert_network_preferences': insertNetworkPreferences,
  '1774713471283_rating_as_reals': nothing,
  '1775400000000_insert_missing_preferences': insertMissingPreferences,
  '1776100000000_server_connection_health': serverConnectionHealth,
  '1776100000001_server_libraries': serverLibraries,
  '1776200000000_add_server_book_uuid': addServerBookUuid,
  '1776200000001_fix_server_book_uuid_index': fixServerBookUuidIndex,
  '1776300000000_server_connection_label': serverConnectionLabel,
  '1776400000000_server_enabled': serverEnabled,
  '1776500000000_opds_entry_id': opdsEntryId,
  '1777000000000_patreon_post_id': patreonPostId,
  '1778000000000_plex_server_columns': plexServerColumns,
  '1779000000000_plex_connections': plexConnections,
  '1780000000000_plex_last_synced_at': plexLastSyncedAt,
  '1781000000000_rename_statuses': renameStatuses,
  '1782000000000_insert_patch_notes_preference': insertPatchNotesPreference,
  '1783000000000_download_failed_attempts': downloadFailedAttempts,
  '1784000000000_fix_download_failed_attempts_casing': fixDownloadFailedAttemptsCasing,
  '1785000000000_add_lists_and_fix_statuses': addListsAndFixStatuses,
  '1786000000000_insert_auto_download_tbr_preference': nothing,
  '1787000000000_drop_collections': dropCollections,
  '1787000000001_remove_position_cascade': removePositionCascade,
  '1788000000000_add_deep_view_entities': addDeepViewEntities,
  '1789000000000_add_server_last_synced_at': addServerLastSyncedAt,
  '1791000000000_list_management': listManagement,
  '1792000000000_add_opds_index': addOpdsIndex,
  '1793000000000_add_ebook_source_url': addEbookSourceUrl,
  '1794000000000_add_book_server_updated_at': addBookServerUpdatedAt,
  '1795000000000_add_book_storage_dir': addBookStorageDir,
  '1796000000000_add_readaloud_generated': addReadaloudGenerated,
  '1797000000000_add_audiobook_chapters_synced_at': addAudiobookChaptersSyncedAt,
  '1798000000000_add_list_auto_generate_narration': addListAutoGenerateNarration,
  '1799000000000_add_list_short_name': addListShortName,
  '1800000000000_tbr_short_name_default': tbrShortNameDefault,
  '1801000000000_tbr_default_color': tbrDefaultColor,
  '1802000000000_add_narration_job': addNarrationJob,
  '1803000000000_add_list_auto_delete': addListAutoDelete,
  '1804000000000_add_auto_delete_schedule': addAutoDeleteSchedule,
  '1806000000000_add_plex_resources': addPlexResources,
  '1807000000000_dedupe_plex_servers': dedupePlexServers,
  '1808000000000_add_reading_sessions': addReadingSessions,
  '1809000000000_sanitize_storage_dirs': sanitizeStorageDirs,
  '1810000000000_remove_sepia_app_theme': removeSepiaAppTheme,
  '1811000000000_create_notification_subscription': createNotificationSubscription,
  '1812000000000_create_notification_state': createNotificationState,
  '1813000000000_insert_notification_preferences': insertNotificationPreferences,
  '1814000000000_add_creator_author_info': addCreatorAuthorInfo,
  '1815000000000_add_list_auto_remove_completed': addListAutoRemoveCompleted,
  '1816000000000_reset_plex_chapter_stamps': resetPlexChapterStamps,
  '1817000000000_server_connection_topology': serverConnectionTopology,
  '1818000000000_tabs_order_and_visibility': tabsOrderAndVisibility,
  '1819000000000_insert_shelf_density_preference': insertShelfDensityPreference,
  '1820000000000_download_last_error': named(downloadLastError),
  '1821000000000_accent_icon_to_colorway': accentIconToColorway,
  '1822000000000_removed_from_server': named(removedFromServer),
  '1824000000000_true_black_theme': trueBlackTheme,
  '1825000000000_book_identifiers': named(bookIdentifiers),
  '1826000000000_book_links': named(bookLinks),
  '1827000000000_book_entry_member': named(bookEntryMember),
  '1828000000000_server_color': named(serverColor),
  '1829000000000_seed_auto_link_books': named(seedAutoLinkBooks),
  '1830000000000_reading_session_sleep': readingSessionSleep,
  '1831000000000_cover_local_path': named(coverLocalPath),
  '1832000000000_position_settled': named(positionSettled),
  '1833000000000_local_content_key': named(localContentKey),
  '1834000000000_readaloud_swap_intent': named(readaloudSwapIntent),
  '1835000000000_position_seed': named(positionSeed),
  '1836000000000_preferred_copy': named(preferredCopy),
  '1837000000000_readaloud_create': named(readaloudCreate),
  '1838000000000_readaloud_create_columns': named(readaloudCreateColumns),
  '1839000000000_server_primary_formats': named(serverPrimaryFormats),
  '1840000000000_position_history': named(positionHistory),
  '1841000000000_voduro_margins_over_safe_area': named(voduroMarginsOverSafeArea),
  '1842000000000_download_origin': named(downloadOrigin),
  '1843000000000_ascii_storage_dirs': named(asciiStorageDirs),
  '1844000000000_reading_accounts': named(readingAccounts),
  '1845000000000_book_provider_links': named(bookProviderLinks),
  '1846000000000_provider_outbox': named(providerOutbox),
  '1847000000000_default_server_names': named(defaultServerNames),
  '1848000000000_book_metadata_override': named(bookMetadataOverride),
  '1849000000000_phone_single_page_default': nothing,
  '1850000000000_plex_audio_facts_backfill': named(plexAudioFactsBackfill),
  '1851000000000_hardcover_user_book_origin': named(hardcoverUserBookOrigin),
  '1852000000000_royal_road_fiction': named(royalRoadFiction),
  '1853000000000_royal_road_book': named(royalRoadBook),
  '1860000000000_story_lectern': named(storyLectern),
  '1861000000000_podcasts': named(podcasts),
  '1861100000000_podcast_episode_download_origin': named(podcastEpisodeDownloadOrigin),
  '1861500000000_notification_subscription_format': named(notificationSubscriptionFormat),
  '1862000000000_link_input_stamp': named(linkInputStamp),
  '1862100000000_progress_stamp': named(progressStamp),
  '1862200000000_audiobook_transcript': named(audiobookTranscript),
  '1862300000000_deep_view_source': named(deepViewSource),
  '1862400000000_patreon_membership': named(patreonMembership),
  '1862500000000_repair_book_identifiers': named(repairBookIdentifiers),
  '1862600000000_bookorbit': named(bookOrbit),
  '1862700000000_bookorbit_cover_urls': named(bookOrbitCoverUrls),
  '1862800000000_keep_declined_auto_link_off': named(keepDeclinedAutoLinkOff),
  '1862900000000_downloaded_bytes': named(downloadedBytes),
  '1863000000000_position_reading': named(positionReading),
  '1863100000000_addresses_without_logins': named(addressesWithoutLogins),
  '1863200000000_numbered_keys': named(numberedKeys),
  '1863300000000_recount_positions': named(recountPositions),
  '1863400000000_unsent_status': named(unsentStatus),
  '1863500000000_places_of_linked_books': named(placesOfLinkedBooks),
  '1863800000000_outbox_account': named(outboxAccount),
  '1863900000000_undo_values': named(undoValues),
  '1863600000000_whose_files': named(whoseFiles),
  '1863600000000_status_set_at': named(statusSetAt),
  '1863700000000_former_book': named(formerBook),
  '1864000000000_replaced_files': named(replacedFiles),
  '1864100000000_first_author': named(firstAuthor),
  '1864200000000_audio_file_names': named(audioFileNames),
  '1864300000000_keys_of_tracks': named(keysOfTracks),
  '1864400000000_repeated_chapters': named(repeatedChapters),
  '1864500000000_series_keys': named(seriesKeys),
  '1864600000000_matches_by_title': named(matchesByTitle),
  '1864700000000_lost_readalouds': named(lostReadalouds),
  '1864800000000_outdated_covers': named(outdatedCovers),
  '1864900000000_heard_page': named(heardPage),
  '1865000000000_books_by_name': named(booksByName),
  '1865100000000_recorded_books': named(recordedBooks),
  '1865200000000_jumped_places': named(jumpedPlaces),
  '1865300000000_finished_copies': named(finishedCopies),
  '1757893743063_init': init,
}
