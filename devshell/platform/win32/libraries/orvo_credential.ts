export * from '../../credential.ts'
