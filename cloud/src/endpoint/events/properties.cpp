// The fields of the property records. None is required, in an array neither.
#include "endpoint/events/properties.h"

namespace talvo_sdk::endpoint {

// ---- Models and the application

void FileNameProps::fields(json::Fields& f) {
  f.array_may_end_here();
  f.defaulted("fileName", file_name).alias("FileName");
}

void FileNameReasonProps::fields(json::Fields& f) {
  f.array_may_end_here();
  f.defaulted("fileName", file_name).alias("FileName");
  f.defaulted("reason", reason).alias("Reason");
}

void InstallerProps::fields(json::Fields& f) {
  f.array_may_end_here();
  f.defaulted("fileName", file_name).alias("FileName");
  f.defaulted("version", version).alias("Version");
}

void InstallerFailedProps::fields(json::Fields& f) {
  f.array_may_end_here();
  f.defaulted("fileName", file_name).alias("FileName");
  f.defaulted("version", version).alias("Version");
  f.defaulted("reason", reason).alias("Reason");
}

void AutoUpdateProps::fields(json::Fields& f) {
  f.array_may_end_here();
  f.defaulted("eventType", event_type).alias("EventType");
  f.defaulted("version", version).alias("Version");
}

void ModelSwitchProps::fields(json::Fields& f) {
  f.array_may_end_here();
  f.defaulted("fileName", file_name).alias("FileName");
  f.defaulted("flow", flow).alias("Flow");
}

void VoiceSelectedProps::fields(json::Fields& f) {
  f.array_may_end_here();
  f.defaulted("modelType", model_type).alias("ModelType");
  f.defaulted("voiceType", voice_type).alias("VoiceType");
}

void SeKeyChangeEventProps::fields(json::Fields& f) {
  f.array_may_end_here();
  f.defaulted("change", change).alias("Change");
  f.defaulted("inboundKey", inbound_key).alias("InboundKey");
  f.defaulted("outboundKey", outbound_key).alias("OutboundKey");
}

// ---- Sound

void FrameDropsDetectedProps::fields(json::Fields& f) {
  f.array_may_end_here();
  f.defaulted("durationMinutes", duration_minutes);
  f.defaulted("totalFrameDrops", total_frame_drops);
  f.defaulted("totalFrameDropsIncomingFlow", total_frame_drops_incoming_flow);
  f.defaulted("processCpuAvailable", process_cpu_available);
  f.defaulted("processCpuP10", process_cpu_p10);
  f.defaulted("processCpuP50", process_cpu_p50);
  f.defaulted("processCpuP90", process_cpu_p90);
  f.defaulted("processCpuP99", process_cpu_p99);
  f.defaulted("processMemoryAvailable", process_memory_available);
  f.defaulted("processMemoryMb", process_memory_mb).alias("processMemoryMB");
  f.defaulted("systemCpuAvailable", system_cpu_available);
  f.defaulted("systemCpuP10", system_cpu_p10);
  f.defaulted("systemCpuP50", system_cpu_p50);
  f.defaulted("systemCpuP90", system_cpu_p90);
  f.defaulted("systemCpuP99", system_cpu_p99);
  f.defaulted("systemMemoryAvailable", system_memory_available);
}

void AecCallEngagedEventProps::fields(json::Fields& f) {
  f.array_may_end_here();
  f.defaulted("mic", mic);
  f.defaulted("speaker", speaker);
  f.defaulted("physicalMic", physical_mic);
  f.defaulted("physicalSpeaker", physical_speaker);
}

void AecCallDisengagedEventProps::fields(json::Fields& f) {
  f.array_may_end_here();
  f.defaulted("mic", mic);
  f.defaulted("speaker", speaker);
  f.defaulted("physicalMic", physical_mic);
  f.defaulted("physicalSpeaker", physical_speaker);
  f.defaulted("reason", reason);
  f.defaulted("failureSubReason", failure_sub_reason);
  f.defaulted("deviceRoleChanged", device_role_changed);
}

void VoicePersonalisationProps::fields(json::Fields& f) {
  f.array_may_end_here();
  f.defaulted("action", action).alias("Action");
  f.defaulted("eventType", event_type).alias("EventType");
  f.defaulted("reason", reason).alias("Reason");
  f.defaulted("source", source).alias("Source");
  f.defaulted("usedMic", used_mic).alias("UsedMic");
  f.defaulted("modelVersion", model_version).alias("ModelVersion");
}

}  // namespace talvo_sdk::endpoint
