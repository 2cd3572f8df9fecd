const STAGE_LABELS = {
  create: {
    reading: 'Reading your library…',
    encrypting: 'Encrypting server logins…',
    writing: 'Writing backup contents…',
    compressing: 'Compressing…',
    finishing: 'Finishing up…',
  },
  restore: {
    opening: 'Opening backup…',
    reading: 'Reading your library…',
    decrypting: 'Decrypting server logins…',
    restoring: 'Restoring your data…',
    logins: 'Restoring server logins…',
  },
}
type Phase = keyof typeof STAGE_LABELS

export type BackupProgress = { phase: Phase; stage: string; step: number; total: number; label: string }
export type OnBackupProgress = (progress: BackupProgress) => void

/** Stages that don't apply are skipped, so the step numbers can jump. */
export function makeProgressReporter<P extends Phase>(phase: P, onProgress?: OnBackupProgress) {
  const labels: Record<string, string> = STAGE_LABELS[phase]
  const stages = Object.keys(labels)
  return (stage: keyof (typeof STAGE_LABELS)[P] & string) =>
    onProgress?.({
      phase,
      stage,
      step: stages.indexOf(stage) + 1,
      total: stages.length,
      label: labels[stage]!,
    })
}

export const formatBackupProgress = ({ label, step, total }: BackupProgress): string =>
  `${label} (${step} of ${total})`
